import { createServer, type IncomingHttpHeaders, request as requestHttp } from 'node:http';
import { request as requestHttps } from 'node:https';

import { startServer } from '../startServer.ts';

/** Stands in for a vendor's key that nobody has set. */
export const SAMPLE_MODEL_KEY = 'no-key-is-set';

export interface KeySwitch {
  readonly url: string;
  close(): Promise<void>;
}

/**
 * Where the program looks for a vendor under `npm start`. Requests with the sample key are answered by
 * the stand-in and all others by the vendor, so that a key counts from the moment when it is set. The
 * agent SDK's child process comes here too.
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
    // The program must see what it would see without this: a vendor that can't be reached.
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
