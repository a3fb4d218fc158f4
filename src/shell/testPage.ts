import { EventEmitter } from 'node:events';

import type { ShellPage } from './types.ts';

/** A page without a browser. The test emits its events, and reads what the program has pushed to it. */
export class TestPage extends EventEmitter {
  readonly pushed: { readonly channel: string; readonly payload: unknown }[] = [];

  send(channel: string, payload: unknown): void {
    this.pushed.push({ channel, payload });
    this.emit('pushed', channel, payload);
  }

  isDestroyed(): boolean {
    return false;
  }

  /** The page as the program receives it. */
  get shellPage(): ShellPage {
    return this as unknown as ShellPage;
  }
}
