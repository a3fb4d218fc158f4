import { EventEmitter } from 'node:events';

import type { IpcMainEvent, IpcMainInvokeEvent } from 'electron';

type Handler = (event: IpcMainInvokeEvent, ...args: unknown[]) => unknown;

/** Routes requests from pages to the program's handlers, like Electron's `ipcMain`. */
export class Router extends EventEmitter {
  readonly #handlers = new Map<string, Handler>();

  handle(channel: string, handler: Handler): void {
    if (this.#handlers.has(channel)) {
      throw new Error(`Attempted to register a second handler for '${channel}'`);
    }
    this.#handlers.set(channel, handler);
  }

  handleOnce(channel: string, handler: Handler): void {
    this.handle(channel, (event, ...args) => {
      this.removeHandler(channel);
      return handler(event, ...args);
    });
  }

  removeHandler(channel: string): void {
    this.#handlers.delete(channel);
  }

  /** Returns the reply to a page's request. Rejects with the error that the page should receive. */
  async request(event: IpcMainInvokeEvent, channel: string, args: unknown[]): Promise<unknown> {
    try {
      const handler = this.#handlers.get(channel);
      if (!handler) throw new Error(`No handler registered for '${channel}'`);
      return await handler(event, ...args);
    } catch (error) {
      throw new Error(`Error invoking remote method '${channel}': ${String(error)}`);
    }
  }

  /** Delivers a page's message to the channel's listeners. */
  message(event: IpcMainEvent, channel: string, args: unknown[]): void {
    // An emitter throws for a channel named "error" without listeners.
    if (this.listenerCount(channel) > 0) this.emit(channel, event, ...args);
  }
}
