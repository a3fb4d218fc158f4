import type { IpcMainEvent, IpcMainInvokeEvent } from 'electron';

import type { AnsweredChannel, ChannelReplies } from './replies.ts';
import type { MessageChannel } from './table.ts';

/**
 * The message router as subsystems get it: guarded, and open only for the channels that stand in the
 * bridge's table. A handler reads its arguments as unknown input.
 */
export interface MessageRouter {
  handle<Channel extends AnsweredChannel, Reply extends ChannelReplies[Channel]>(
    channel: Channel,
    handler: (event: IpcMainInvokeEvent, ...args: unknown[]) => Reply | Promise<Reply>,
  ): void;
  on(channel: MessageChannel, listener: (event: IpcMainEvent, ...args: unknown[]) => void): unknown;
}
