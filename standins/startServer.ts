import type { Server } from 'node:http';
import type { Server as HttpsServer } from 'node:https';
import { type AddressInfo, createServer, type Server as NetServer } from 'node:net';

interface StartedServer {
  readonly port: number;
  /** Also ends its connections. */
  close(): Promise<void>;
}

/** Makes a stand-in's server listen, only on this machine. Uses a free port by default. */
export async function startServer(server: Server | HttpsServer, port = 0): Promise<StartedServer> {
  await listen(server, port, '127.0.0.1');
  return {
    port: (server.address() as AddressInfo).port,
    async close() {
      const closed = new Promise((resolve) => server.close(resolve));
      server.closeAllConnections();
      await closed;
    },
  };
}

/** What an HTTP server uses for its own connections. */
const LIKE_HTTP = { allowHalfOpen: true, noDelay: true };

/**
 * Makes a server listen at both addresses that `localhost` stands for. Browsers try `::1` first, and
 * would show the page of anybody who listens there.
 */
export async function startLocalhostServer(server: Server, port = 0): Promise<StartedServer> {
  const started = await startServer(server, port);
  const second = createServer(LIKE_HTTP, (socket) => void server.emit('connection', socket));
  try {
    await listen(second, started.port, '::1');
  } catch (error) {
    const { code = '' } = error as NodeJS.ErrnoException;
    // Without IPv6, nobody else can listen there either.
    if (['EADDRNOTAVAIL', 'EAFNOSUPPORT'].includes(code)) return started;
    await started.close();
    if (code === 'EADDRINUSE' && port === 0) return startLocalhostServer(server);
    throw error;
  }
  return {
    port: started.port,
    async close() {
      const closed = new Promise((resolve) => second.close(resolve));
      await started.close();
      await closed;
    },
  };
}

function listen(server: NetServer, port: number, address: string): Promise<void> {
  return new Promise((resolve, reject) => {
    server.once('error', reject);
    server.listen(port, address, resolve);
  });
}
