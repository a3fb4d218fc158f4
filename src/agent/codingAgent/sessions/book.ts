import { errorText } from '../../../shared/errors.ts';
import { logText } from '../../../shared/text.ts';
import type { CodingSessionRecord } from '../codingSession.ts';
import type { CodingAgentStore } from '../store.ts';
import type { CodingPageEvent } from './views.ts';

/** Where changes of the sessions are written, and who is told of them. */
export interface SessionBook {
  on(listener: (event: CodingPageEvent) => void): void;
  tell(event: CodingPageEvent): void;
  /** Nothing once the session is deleted. Tells nobody. */
  update(ref: string, change: Partial<CodingSessionRecord>): void;
  /** Never rejects: what can't be written now is in memory, and is written with the next change. */
  save(this: void, write: Promise<void>): Promise<void>;
  /** A line in the log. */
  note(session: CodingSessionRecord, what: string): void;
}

export function createSessionBook(store: CodingAgentStore): SessionBook {
  const listeners: ((event: CodingPageEvent) => void)[] = [];
  const book: SessionBook = {
    on: (listener) => void listeners.push(listener),
    tell: (event) => listeners.forEach((listener) => listener(event)),
    update(ref, change) {
      const session = store.session(ref);
      if (!session) return;
      void book.save(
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
  return book;
}
