import type { Server } from 'node:http';
import type { Server as HttpsServer } from 'node:https';
import type { AddressInfo } from 'node:net';

export interface StartedServer {
  readonly port: number;
  /** Also ends its connections. */
  close(): Promise<void>;
}

/** Makes a stand-in's server listen, only on this machine. Uses a free port by default. */
export async function startServer(server: Server | HttpsServer, port = 0): Promise<StartedServer> {
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen(port, '127.0.0.1', resolve);
  });
  return {
    port: (server.address() as AddressInfo).port,
    async close() {
      const closed = new Promise((resolve) => server.close(resolve));
      server.closeAllConnections();
      await closed;
    },
  };
}
