import type { ShellPage } from '../shell/types.ts';
import type { PushedPayloads } from './contract.ts';

/**
 * The document that requested a run. The next document on the same page, for example after a reload,
 * knows nothing about the run and receives nothing from it.
 */
export interface CallingPage {
  /** Aborts when the document goes away. Its runs continue to their end. */
  readonly gone: AbortSignal;
  /** Does nothing once the document is gone. */
  push<Channel extends keyof PushedPayloads>(
    channel: Channel,
    payload: PushedPayloads[Channel],
  ): void;
}

const documents = new WeakMap<ShellPage, { current: AbortController }>();

/** Call this when the request arrives. */
export function callingPage({ sender: page }: { readonly sender: ShellPage }): CallingPage {
  const gone = page.isDestroyed() ? AbortSignal.abort() : documentOf(page).signal;
  return {
    gone,
    push(channel, payload) {
      if (!gone.aborted) page.send(channel, payload);
    },
  };
}

function documentOf(page: ShellPage): AbortController {
  let shown = documents.get(page);
  if (!shown) {
    const first = { current: new AbortController() };
    documents.set(page, (shown = first));
    for (const event of ['did-navigate', 'render-process-gone', 'destroyed'] as const) {
      page.on(event, () => {
        first.current.abort();
        first.current = new AbortController();
      });
    }
  }
  return shown.current;
}
