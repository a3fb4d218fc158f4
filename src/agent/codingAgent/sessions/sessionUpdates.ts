import { errorText } from '../../../shared/errors.ts';
import { logText } from '../../../shared/text.ts';
import type { CodingSessionRecord } from '../codingSession.ts';
import type { CodingAgentStore } from '../store.ts';
import type { CodingPageEvent } from './views.ts';

/** Saves changes to the sessions, and notifies the listeners. */
export interface SessionUpdates {
  on(listener: (event: CodingPageEvent) => void): void;
  notify(event: CodingPageEvent): void;
  /** Does nothing if the session has been deleted. Doesn't notify the listeners. */
  update(ref: string, change: Partial<CodingSessionRecord>): void;
  /**
   * Never rejects. Changes that can't be written now stay in memory, and are written with the next
   * change.
   */
  save(this: void, write: Promise<void>): Promise<void>;
  /** Logs a line about the session. */
  note(session: CodingSessionRecord, what: string): void;
}

export function createSessionUpdates(store: CodingAgentStore): SessionUpdates {
  const listeners: ((event: CodingPageEvent) => void)[] = [];
  const updates: SessionUpdates = {
    on: (listener) => void listeners.push(listener),
    notify: (event) => listeners.forEach((listener) => listener(event)),
    update(ref, change) {
      const session = store.session(ref);
      if (!session) return;
      void updates.save(
        store.putSession({ ...session, ...change, updatedAt: new Date().toISOString() }),
      );
    },
    save(write) {
      return write.catch((error: unknown) =>
        console.error('[coding-agent] the sessions could not be saved:', errorText(error)),
      );
    },
    note({ ticketKey, title }, what) {
      console.log(`[coding-agent] ${logText(ticketKey ?? title)}: ${what}`);
    },
  };
  return updates;
}
