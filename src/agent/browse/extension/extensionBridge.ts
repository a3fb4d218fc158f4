/*
 * Accepts connections on a local socket, takes the first client that greets properly as the
 * extension, and turns its stream of lines into answers and events. A line with a numeric id
 * settles the request of that number, and a line with only an event name goes to the listeners.
 * All state lives in the closure of one call, and `greeted` decides whether requests are possible.
 * When the greeted connection closes, the open requests fail and the place is free for the next
 * client.
 */
import { chmod, mkdir, rm } from 'node:fs/promises';
import { createServer, type Socket } from 'node:net';
import { dirname } from 'node:path';

import { asRecord, textField, type UnknownRecord } from '../../../shared/input.ts';
import { encodeLine, LineDecoder, readMessage } from './framing.ts';

/** What the extension says about itself when it connects. */
export interface ExtensionInfo {
  readonly extensionId: string;
  readonly version: string;
}

/** Sent by the extension, or `extensionGone` when its connection closes. */
type ExtensionEvent = UnknownRecord & { readonly event: string };

/** The program's end of the socket to which the browser's messaging host connects. */
export interface ExtensionBridge {
  connected(): boolean;
  waitForExtension(timeoutMs: number): Promise<ExtensionInfo>;
  /** `onLate` receives an answer that arrives after the timeout. */
  request(
    op: string,
    params?: UnknownRecord,
    timeoutMs?: number,
    onLate?: (result: unknown) => void,
  ): Promise<unknown>;
  /** Returns a function that stops listening. */
  onEvent(listener: (event: ExtensionEvent) => void): () => void;
  close(): Promise<void>;
}

/**
 * A request that was sent and has no answer yet. Whoever settles it first removes it from
 * `waiting` and stops its timer.
 */
interface Request {
  resolve(result: unknown): void;
  reject(error: Error): void;
  readonly timer: NodeJS.Timeout;
}

const HELLO_MS = 5_000;
const REQUEST_MS = 30_000;
/** A client that hasn't greeted yet has no reason to send more. */
const MAX_HELLO_BYTES = 64 * 1024;

/**
 * Listens for the extension. Only one can connect at a time, and only programs of the same user can.
 */
export async function startExtensionBridge(
  socketPath: string,
  { helloTimeoutMs = HELLO_MS } = {},
): Promise<ExtensionBridge> {
  const folder = dirname(socketPath);
  await mkdir(folder, { recursive: true, mode: 0o700 });
  // The mode given to mkdir applies only to a folder that it creates, so an existing one is
  // narrowed here.
  await chmod(folder, 0o700);
  // A socket file left by a crashed program would make listening fail.
  await rm(socketPath, { force: true });

  let greeted: { readonly socket: Socket; readonly info: ExtensionInfo } | undefined;
  let lastId = 0;
  const waiting = new Map<number, Request>();
  // An id is in `waiting` or here, but not in both: a timeout moves it over if the caller gave
  // `onLate`.
  const late = new Map<number, (result: unknown) => void>();
  const listeners = new Set<(event: ExtensionEvent) => void>();
  const onGreeting = new Set<(info: ExtensionInfo) => void>();
  // Includes clients that haven't greeted, because the server finishes closing only when every
  // connection has ended.
  const sockets = new Set<Socket>();

  const failAll = (reason: string): void => {
    late.clear();
    for (const [id, { reject, timer }] of waiting) {
      clearTimeout(timer);
      waiting.delete(id);
      reject(new Error(reason));
    }
  };
  const notify = (event: ExtensionEvent): void => listeners.forEach((listener) => listener(event));

  const receive = (message: unknown): void => {
    const { id, ok, result, error } = asRecord(message);
    const event = textField(message, 'event');
    if (typeof id !== 'number') {
      if (event !== undefined) notify({ ...asRecord(message), event });
      return;
    }
    const request = waiting.get(id);
    if (request) {
      waiting.delete(id);
      clearTimeout(request.timer);
      if (ok === true) request.resolve(result);
      else request.reject(new Error(typeof error === 'string' ? error : 'extension error'));
    } else if (ok === true) late.get(id)?.(result);
    // A late failure is dropped without a call, but its entry has to go as well.
    late.delete(id);
  };

  const server = createServer((socket) => {
    if (greeted) {
      socket.destroy();
      return;
    }
    sockets.add(socket);
    const patience = setTimeout(() => socket.destroy(), helloTimeoutMs);
    const decoder = new LineDecoder();
    const { maxBytes } = decoder;
    decoder.maxBytes = MAX_HELLO_BYTES;

    const greet = (message: unknown): boolean => {
      const extensionId = textField(message, 'extensionId');
      // Several clients may connect before one of them greets, so the place may have been taken
      // since this one was accepted.
      if (greeted || textField(message, 'event') !== 'hello' || extensionId === undefined) {
        return false;
      }
      clearTimeout(patience);
      // Answers such as screenshots need the full limit again.
      decoder.maxBytes = maxBytes;
      const { version = '' } = asRecord(message);
      // A missing version becomes an empty text, and the number 2 becomes "2".
      const text = typeof version === 'string' ? version : JSON.stringify(version);
      const info = { extensionId, version: text };
      greeted = { socket, info };
      for (const listener of onGreeting) listener(info);
      onGreeting.clear();
      return true;
    };
    socket.on('data', (bytes) => {
      try {
        for (const line of decoder.push(bytes)) {
          const message = readMessage(line);
          // Checked for each line, because one piece of data may hold the greeting and the
          // messages after it.
          if (greeted?.socket === socket) receive(message);
          else if (!greet(message)) {
            socket.destroy();
            return;
          }
        }
      } catch {
        // This client isn't the extension.
        socket.destroy();
      }
    });
    // The close event that follows does everything that is needed.
    socket.on('error', () => undefined);
    socket.on('close', () => {
      clearTimeout(patience);
      sockets.delete(socket);
      // A client that never became the extension leaves without disturbing the requests of the one
      // that did.
      if (greeted?.socket !== socket) return;
      // Cleared before anybody is told, so that a listener that sends a request at once gets a
      // refusal and doesn't write to a closed socket.
      greeted = undefined;
      failAll('extension disconnected');
      notify({ event: 'extensionGone' });
    });
  });
  await new Promise<void>((resolve, reject) => {
    // Node reports a failure to listen as an event, which has to become a rejection for the
    // caller.
    server.once('error', reject);
    server.listen(socketPath, resolve);
  });
  await chmod(socketPath, 0o600);

  return {
    connected: () => greeted !== undefined,
    waitForExtension: (timeoutMs) =>
      new Promise((resolve, reject) => {
        if (greeted) {
          resolve(greeted.info);
          return;
        }
        const timer = setTimeout(() => {
          onGreeting.delete(greet);
          reject(new Error(`Kelvo extension did not connect within ${timeoutMs}ms`));
        }, timeoutMs);
        const greet = (info: ExtensionInfo) => {
          clearTimeout(timer);
          resolve(info);
        };
        onGreeting.add(greet);
      }),
    request: (op, params = {}, timeoutMs = REQUEST_MS, onLate) =>
      new Promise((resolve, reject) => {
        if (!greeted) {
          reject(new Error('Kelvo extension is not connected'));
          return;
        }
        // Counts on across reconnections, so an answer can't match a request from an earlier
        // connection.
        const id = ++lastId;
        const timer = setTimeout(() => {
          waiting.delete(id);
          if (onLate) late.set(id, onLate);
          reject(new Error(`extension request ${op} timed out after ${timeoutMs}ms`));
        }, timeoutMs);
        waiting.set(id, { resolve, reject, timer });
        // `id` and `op` come last, so that parameters of the same name can't replace them.
        greeted.socket.write(encodeLine({ ...params, id, op }));
      }),
    onEvent(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    async close() {
      // Comes first, so that open requests fail with this reason. The close handlers run later and
      // find none left.
      failAll('bridge closed');
      const closed = new Promise((resolve) => server.close(resolve));
      // `server.close` only stops new connections and waits for the existing ones, so they are
      // ended here.
      for (const socket of sockets) socket.destroy();
      await closed;
    },
  };
}
