import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';

import { type RawData, type WebSocket, WebSocketServer } from 'ws';

import { asRecord, parseJson, textField, type UnknownRecord } from '../../../src/shared/input.ts';

/** As much of a realtime database as a doorbell takes: values that change, and those who watch them. */
export interface RealtimeDatabase {
  /** Whoever watches the user's doorbell hears it. */
  ring(userId: string): void;
  /** How many watch it now. */
  listeners(userId: string): number;
  /** Breaks every connection, as a network does. */
  drop(): void;
  /** Takes over a connection of the server at whose address the database is. */
  upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void;
}

const doorbellOf = (userId: string): string => `desktops/${userId}/doorbell`;

export function createRealtimeDatabase(): RealtimeDatabase {
  const sockets = new WebSocketServer({ noServer: true });
  const watched = new Map<WebSocket, Set<string>>();
  const values = new Map<string, number>();

  const send = (client: WebSocket, t: 'c' | 'd', d: unknown): void =>
    client.send(JSON.stringify({ t, d }));
  const sendValue = (client: WebSocket, path: string): void =>
    send(client, 'd', { a: 'd', b: { p: path, d: values.get(path) ?? null } });

  function greet(client: WebSocket, host: string | undefined): void {
    const paths = new Set<string>();
    watched.set(client, paths);
    let userId: string | undefined;
    client.on('close', () => watched.delete(client));
    client.on('error', () => client.terminate());
    client.on('message', (data: RawData) => {
      const message = asRecord(asRecord(parseJson(textOf(data)))['d']);
      const { r, a: action } = message;
      // Without a number it only keeps the connection alive.
      if (typeof r !== 'number') return;
      const body = asRecord(message['b']);
      const answer = (status: string): void => send(client, 'd', { r, b: { s: status, d: '' } });
      if (action === 'auth') userId = userOf(textField(body, 'cred'));
      const path = textField(body, 'p')?.replace(/^\//, '') ?? '';
      if (action === 'q') {
        // The one rule of the database: everybody has a subtree of their own.
        if (!userId || !path.startsWith(`desktops/${userId}/`)) {
          answer('permission_denied');
          return;
        }
        paths.add(path);
        sendValue(client, path);
      }
      if (action === 'n') paths.delete(path);
      answer('ok');
    });
    send(client, 'c', { t: 'h', d: { ts: Date.now(), v: '5', h: host, s: 'sample' } });
  }

  return {
    ring(rungId) {
      const path = doorbellOf(rungId);
      // Clients tell nobody of a value that is the same as before.
      values.set(path, Math.max(Date.now(), (values.get(path) ?? 0) + 1));
      for (const [client, paths] of watched) if (paths.has(path)) sendValue(client, path);
    },
    listeners: (ofId) =>
      [...watched.values()].filter((paths) => paths.has(doorbellOf(ofId))).length,
    drop() {
      for (const client of watched.keys()) client.terminate();
    },
    upgrade(request, socket, head) {
      if (!request.url?.startsWith('/.ws?')) socket.destroy();
      else sockets.handleUpgrade(request, socket, head, (c) => greet(c, request.headers.host));
    },
  };
}

function textOf(data: RawData): string {
  return Buffer.isBuffer(data) ? data.toString() : '';
}

/** The user in an identity token of the sign-in service. */
function userOf(idToken: string | undefined): string | undefined {
  const payload: UnknownRecord = asRecord(
    parseJson(Buffer.from(idToken?.split('.')[1] ?? '', 'base64url').toString()),
  );
  return textField(payload, 'user_id');
}
