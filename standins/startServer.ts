import type { Server } from 'node:http';
import type { Server as HttpsServer } from 'node:https';
import type { AddressInfo } from 'node:net';

export interface StartedServer {
  readonly port: number;
  /** Ends its connections too. */
  close(): Promise<void>;
}

/** Has a stand-in's server listen for this machine alone; on a free port unless one is given. */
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
