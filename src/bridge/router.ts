import type { IpcMainEvent, IpcMainInvokeEvent } from 'electron';

import type { MessageChannel, RequestChannel } from './table.ts';

/**
 * The message router as subsystems get it: guarded, and open only for the bridge's own channels.
 * A handler reads its arguments as unknown input.
 */
export interface MessageRouter {
  handle(
    channel: RequestChannel,
    handler: (event: IpcMainInvokeEvent, ...args: unknown[]) => unknown,
  ): void;
  on(channel: MessageChannel, listener: (event: IpcMainEvent, ...args: unknown[]) => void): unknown;
}
