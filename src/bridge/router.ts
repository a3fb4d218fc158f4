import type { IpcMainEvent, IpcMainInvokeEvent, WebContents } from 'electron';

import type { MessageChannel, PushChannel, RequestChannel } from './table.ts';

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

/** Pushes to the page that sent a call; nothing happens once that page is gone. */
export function pushTo(
  page: Pick<WebContents, 'isDestroyed' | 'send'>,
  channel: PushChannel,
  payload: unknown,
): void {
  if (!page.isDestroyed()) page.send(channel, payload);
}
