/*
 * Makes a running browser's debugging socket look like the two pipes that `connectProtocol` works
 * with. The browser is first asked over HTTP for the socket's address, and the streams are
 * connected only once the socket is open.
 */
import { PassThrough, Writable } from 'node:stream';

import { WebSocket } from 'undici';

import { connectProtocol, type Protocol } from '../../src/shell/chromium/protocol.ts';

/** Connects to a browser that is already running with `--remote-debugging-port`. */
export async function connectRunningBrowser(
  endpoint: string,
): Promise<{ readonly protocol: Protocol; disconnect(): void }> {
  // Both a refused request and a socket that doesn't open end in this same message, which names
  // the address.
  const fail = (): never => {
    throw new Error(`No browser is listening at ${endpoint}`);
  };
  const version = await fetch(new URL('/json/version', endpoint)).catch(fail);
  const { webSocketDebuggerUrl } = (await version.json()) as { webSocketDebuggerUrl: string };
  const socket = new WebSocket(webSocketDebuggerUrl);
  await new Promise((resolve, reject) => {
    socket.addEventListener('open', resolve);
    socket.addEventListener('error', reject);
  }).catch(fail);
  // The same messages as over pipes, where each ends with a zero byte.
  const received = new PassThrough();
  socket.addEventListener('message', ({ data }) => received.write(`${String(data)}\0`));
  socket.addEventListener('close', () => received.destroy());
  const sent = new Writable({
    write(message, _encoding, done) {
      // Drops the closing zero byte, which a socket message doesn't need. This relies on each
      // write holding exactly one whole message.
      socket.send(String(message).slice(0, -1));
      done();
    },
  });
  return {
    protocol: connectProtocol(sent, received, () => undefined),
    disconnect: () => socket.close(),
  };
}
