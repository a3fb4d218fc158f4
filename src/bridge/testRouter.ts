import type { IpcMainEvent, IpcMainInvokeEvent } from 'electron';

import type { ShellPage } from '../shell/types.ts';
import type { MessageChannel, RequestChannel } from './contract.ts';
import type { MessageRouter } from './router.ts';

/**
 * A router without a shell, for testing channels. Tests call the handlers directly, on behalf of
 * `sender`.
 */
export interface TestRouter extends MessageRouter {
  /** Calls the channel's handler. Rejects if there is none, like the page's promise does. */
  request(channel: RequestChannel, ...args: unknown[]): Promise<unknown>;
  /** Delivers a message to the channel's listeners. */
  message(channel: MessageChannel, ...args: unknown[]): void;
}

export function createTestRouter(sender?: ShellPage): TestRouter {
  const handlers = new Map<string, Parameters<MessageRouter['handle']>[1]>();
  const listeners = new Map<string, Parameters<MessageRouter['on']>[1][]>();
  return {
    handle(channel, handler) {
      if (handlers.has(channel)) throw new Error(`a second handler for '${channel}'`);
      handlers.set(channel, handler);
    },
    on(channel, listener) {
      listeners.set(channel, [...(listeners.get(channel) ?? []), listener]);
    },
    async request(channel, ...args) {
      const handler = handlers.get(channel);
      if (!handler) throw new Error(`No handler registered for '${channel}'`);
      return await handler({ sender } as unknown as IpcMainInvokeEvent, ...args);
    },
    message(channel, ...args) {
      for (const listener of listeners.get(channel) ?? []) {
        listener({ sender } as unknown as IpcMainEvent, ...args);
      }
    },
  };
}
