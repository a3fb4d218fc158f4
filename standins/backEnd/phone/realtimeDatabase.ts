import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';

import { type RawData, type WebSocket, WebSocketServer } from 'ws';

import { asRecord, parseJson, textField, type UnknownRecord } from '../../../src/shared/input.ts';

/**
 * The part of a realtime database that a doorbell needs: values that change, and clients that watch
 * them.
 */
export interface RealtimeDatabase {
  /** Notifies everybody who is watching the user's doorbell. */
  ring(userId: string): void;
  /** Returns how many clients are watching it now. */
  listeners(userId: string): number;
  /** Breaks every connection, as a network failure does. */
  drop(): void;
  /** Takes over a connection from the server whose address the database shares. */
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
      // A message without a number only keeps the connection alive.
      if (typeof r !== 'number') return;
      const body = asRecord(message['b']);
      const answer = (status: string): void => send(client, 'd', { r, b: { s: status, d: '' } });
      if (action === 'auth') userId = userOf(textField(body, 'cred'));
      const path = textField(body, 'p')?.replace(/^\//, '') ?? '';
      if (action === 'q') {
        // The database's only rule: each user has a separate subtree.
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
      // Clients don't report a value that hasn't changed.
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

/** Returns the user in an identity token from the sign-in service. */
function userOf(idToken: string | undefined): string | undefined {
  const payload: UnknownRecord = asRecord(
    parseJson(Buffer.from(idToken?.split('.')[1] ?? '', 'base64url').toString()),
  );
  return textField(payload, 'user_id');
}
