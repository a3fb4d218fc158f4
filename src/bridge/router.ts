import type { IpcMainEvent, IpcMainInvokeEvent } from 'electron';

import type { ChannelReplies, MessageChannel, RequestChannel } from './contract.ts';

/**
 * The message router as subsystems use it: guarded, and open only for the channels in `contract.ts`. A
 * handler reads its arguments as unknown input.
 */
export interface MessageRouter {
  handle<Channel extends RequestChannel, Reply extends ChannelReplies[Channel]>(
    channel: Channel,
    handler: (event: IpcMainInvokeEvent, ...args: unknown[]) => Reply | Promise<Reply>,
  ): void;
  on(channel: MessageChannel, listener: (event: IpcMainEvent, ...args: unknown[]) => void): unknown;
}
