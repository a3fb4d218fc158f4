import { createServer, type IncomingHttpHeaders, request as requestHttp } from 'node:http';
import { request as requestHttps } from 'node:https';

import { startServer } from '../startServer.ts';

/** Used in place of a vendor's key that nobody has set. */
export const SAMPLE_MODEL_KEY = 'no-key-is-set';

interface KeySwitch {
  readonly url: string;
  close(): Promise<void>;
}

/**
 * The address that the program uses for a vendor under `npm start`. The stand-in answers requests with
 * the sample key, and the vendor all others, so that a key works as soon as it is set. The agent SDK's
 * child process uses this address too.
 */
export async function startKeySwitch({
  vendor,
  standin,
}: {
  readonly vendor: string;
  readonly standin: string;
}): Promise<KeySwitch> {
  const server = createServer((incoming, outgoing) => {
    const target = carriesSampleKey(incoming.headers) ? standin : vendor;
    const url = new URL(target.replace(/\/$/, '') + (incoming.url ?? '/'));
    const send = url.protocol === 'https:' ? requestHttps : requestHttp;
    const { method } = incoming;
    const passedOn = send(
      url,
      { method, headers: { ...incoming.headers, host: url.host } },
      (reply) => {
        outgoing.writeHead(reply.statusCode ?? 502, reply.headers);
        reply.pipe(outgoing);
        reply.on('error', () => outgoing.destroy());
      },
    );
    // The program must see what it would see without this switch: a vendor that can't be reached.
    passedOn.on('error', () => outgoing.destroy());
    outgoing.on('close', () => passedOn.destroy());
    incoming.pipe(passedOn);
  });
  const { port, close } = await startServer(server);
  return {
    url: `http://127.0.0.1:${port}`,
    close,
  };
}

function carriesSampleKey(headers: IncomingHttpHeaders): boolean {
  return ['authorization', 'x-api-key', 'x-goog-api-key'].some((name) =>
    String(headers[name] ?? '').includes(SAMPLE_MODEL_KEY),
  );
}
