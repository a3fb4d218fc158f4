import { errorText } from '../../../shared/errors.ts';
import { logText } from '../../../shared/text.ts';
import type { CodingSessionRecord } from '../codingSession.ts';
import type { CodingAgentStore } from '../store.ts';
import type { CodingPageEvent } from './views.ts';

/** Saves changes to the sessions, and notifies the listeners. */
export interface SessionUpdates {
  on(listener: (event: CodingPageEvent) => void): void;
  notify(event: CodingPageEvent): void;
  /**
   * Resolves once the change is on disk, and never rejects. Does nothing if the session has been
   * deleted. Doesn't notify the listeners.
   */
  update(ref: string, change: Partial<CodingSessionRecord>): Promise<void>;
  /** Logs a line about the session. */
  note(session: CodingSessionRecord, what: string): void;
}

/**
 * Waits until the change is on disk. Never rejects: changes that can't be written now stay in memory,
 * and are written with the next one.
 */
export async function saved(write: Promise<void>): Promise<void> {
  await write.catch((error: unknown) =>
    console.error('[coding-agent] the sessions could not be saved:', errorText(error)),
  );
}

export function createSessionUpdates(store: CodingAgentStore): SessionUpdates {
  const listeners: ((event: CodingPageEvent) => void)[] = [];
  return {
    on: (listener) => void listeners.push(listener),
    notify: (event) => listeners.forEach((listener) => listener(event)),
    async update(ref, change) {
      const session = store.session(ref);
      if (!session) return;
      const updatedAt = new Date().toISOString();
      await saved(store.putSession({ ...session, ...change, updatedAt }));
    },
    note({ ticketKey, title }, what) {
      console.log(`[coding-agent] ${logText(ticketKey ?? title)}: ${what}`);
    },
  };
}
