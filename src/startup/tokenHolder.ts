import { errorText } from '../shared/errors.ts';

/**
 * The only place of the back end's bearer token: in memory, set by the page, never logged and never
 * handed back to it. Readers ask at each request and keep no copy.
 */
export interface TokenHolder {
  /** The token in force; an empty text is none. */
  getToken(): string | undefined;
  /** Replaces the token and, when there is one now, tells every listener. */
  setToken(token: string | undefined): void;
  /** Listeners start their work and return; they run in the order in which they were added. */
  addListener(listener: () => void): void;
}

export function createTokenHolder(initial: string | undefined): TokenHolder {
  let token = initial || undefined;
  const listeners: (() => void)[] = [];
  return {
    getToken: () => token,
    setToken(next) {
      token = next || undefined;
      if (token === undefined) return;
      for (const listener of listeners) {
        try {
          listener();
        } catch (error) {
          console.error('[KELVO Desktop] auth-token listener failed:', errorText(error));
        }
      }
    },
    addListener: (listener) => void listeners.push(listener),
  };
}
