/** The Gemini Live API: one session over a WebSocket. */
import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';

import { type WebSocket, WebSocketServer } from 'ws';

import { asRecord, parseJson, type UnknownRecord } from '../../src/shared/input.ts';

export interface StandinLiveSession {
  /** The message with which the client opened it. */
  readonly setup: UnknownRecord;
  send(message: UnknownRecord): void;
  /** Ends it from the server's side. */
  close(code?: number, reason?: string): void;
}

/** What a session does once it is open. It receives each message from the client. */
export type LiveBehaviour = (session: StandinLiveSession) => (message: UnknownRecord) => void;

const onlyListen: LiveBehaviour = () => () => undefined;

export function createLiveSessions(behave: LiveBehaviour = onlyListen) {
  const server = new WebSocketServer({ noServer: true });
  server.on('connection', (socket) => serve(socket, behave));
  return {
    upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void {
      if (!request.url?.includes('BidiGenerateContent')) {
        socket.end('HTTP/1.1 404 Not Found\r\n\r\n');
        return;
      }
      server.handleUpgrade(request, socket, head, (open) => server.emit('connection', open));
    },
    close(): void {
      for (const client of server.clients) client.terminate();
      server.close();
    },
  };
}

function serve(socket: WebSocket, behave: LiveBehaviour): void {
  let hear: ((message: UnknownRecord) => void) | undefined;
  const send = (message: UnknownRecord): void => socket.send(JSON.stringify(message));
  socket.on('message', (data: Buffer) => {
    const message = asRecord(parseJson(data.toString()));
    if (hear) {
      hear(message);
      return;
    }
    send({ setupComplete: {} });
    hear = behave({
      setup: asRecord(message['setup']),
      send,
      close: (code = 1000, reason = '') => socket.close(code, reason),
    });
  });
}
