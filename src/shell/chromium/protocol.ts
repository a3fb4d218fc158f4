import type { Readable, Writable } from 'node:stream';

import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js';

type Commands = ProtocolMapping.Commands;
type Params<Name extends keyof Commands> = Commands[Name]['paramsType'];

type EventName = keyof ProtocolMapping.Events;
/** The parameters of the event with this name. */
export type EventParams<Name extends EventName> = ProtocolMapping.Events[Name][0];
export type ProtocolEvent = {
  [Name in EventName]: { readonly method: Name; readonly params: EventParams<Name> };
}[EventName];

export type TargetInfo = EventParams<'Target.attachedToTarget'>['targetInfo'];
/** A request that waits for a decision: once before it is sent, and again when it has been answered. */
export type PausedRequest = EventParams<'Fetch.requestPaused'>;

/** Sends commands to one target of the browser, or to the browser itself. */
export interface ProtocolSession {
  /**
   * Commands are executed in the order of the calls, so there is no need to await one before the next.
   */
  send<Name extends keyof Commands>(
    name: Name,
    ...params: Params<Name>
  ): Promise<Commands[Name]['returnType']>;
  /** Sends a command whose reply nobody needs. The target may already be gone. */
  post<Name extends keyof Commands>(name: Name, ...params: Params<Name>): void;
}

export interface Protocol extends ProtocolSession {
  /**
   * Returns the session of an attached target. The listener receives its events. The last one says that
   * it has been detached, and always arrives, whatever ends the session.
   */
  session(id: string, listener: (event: ProtocolEvent) => void): ProtocolSession;
}

interface Reply {
  readonly id: number;
  readonly result?: unknown;
  readonly error?: { readonly message: string };
}

const END_OF_MESSAGE = 0;

/** Uses the DevTools protocol over the pair of pipes that `--remote-debugging-pipe` opens. */
export function connectProtocol(
  toBrowser: Writable,
  fromBrowser: Readable,
  onEvent: (event: ProtocolEvent) => void,
): Protocol {
  const listeners = new Map<string | undefined, (event: ProtocolEvent) => void>([
    [undefined, onEvent],
  ]);
  const waiting = new Map<
    number,
    { resolve: (result: never) => void; reject: (error: Error) => void; sessionId?: string }
  >();
  let lastId = 0;
  let closed = false;

  function sessionOf(sessionId?: string): ProtocolSession {
    const write = (method: string, [params = {}]: readonly unknown[]) => {
      lastId += 1;
      toBrowser.write(`${JSON.stringify({ id: lastId, method, params, sessionId })}\0`);
      return lastId;
    };
    return {
      send: (method, ...params) =>
        new Promise((resolve, reject) => {
          if (closed) reject(new Error('Chromium has closed'));
          else
            waiting.set(write(method, params), {
              resolve,
              reject,
              ...(sessionId && { sessionId }),
            });
        }),
      post: (method, ...params) => {
        if (!closed) write(method, params);
      },
    };
  }

  function fail(sessionId: string | undefined, reason: string): void {
    for (const [id, command] of waiting) {
      if (sessionId !== undefined && command.sessionId !== sessionId) continue;
      waiting.delete(id);
      command.reject(new Error(reason));
    }
  }

  function receive(message: Reply | (ProtocolEvent & { sessionId?: string })): void {
    if ('id' in message) {
      const command = waiting.get(message.id);
      waiting.delete(message.id);
      if (message.error) command?.reject(new Error(message.error.message));
      else command?.resolve(message.result as never);
      return;
    }
    listeners.get(message.sessionId)?.(message);
    if (message.method === 'Target.detachedFromTarget') detach(message.params.sessionId);
  }

  function detach(sessionId: string): void {
    const listener = listeners.get(sessionId);
    listeners.delete(sessionId);
    fail(sessionId, 'The page has closed');
    listener?.({ method: 'Target.detachedFromTarget', params: { sessionId } });
  }

  let partial: Buffer[] = [];
  fromBrowser.on('data', (chunk: Buffer) => {
    let start = 0;
    for (;;) {
      const end = chunk.indexOf(END_OF_MESSAGE, start);
      if (end === -1) break;
      partial.push(chunk.subarray(start, end));
      const text = partial.length === 1 ? partial[0]! : Buffer.concat(partial);
      partial = [];
      start = end + 1;
      receive(JSON.parse(text.toString()) as Reply);
    }
    if (start < chunk.length) partial.push(chunk.subarray(start));
  });

  const close = () => {
    if (closed) return;
    closed = true;
    for (const sessionId of listeners.keys()) if (sessionId !== undefined) detach(sessionId);
    fail(undefined, 'Chromium has closed');
  };
  fromBrowser.on('close', close);
  // If the browser ends during a write, the pipe reports an error, and the close event follows.
  fromBrowser.on('error', close);
  toBrowser.on('error', close);

  return {
    ...sessionOf(),
    session(id, listener) {
      listeners.set(id, listener);
      return sessionOf(id);
    },
  };
}
