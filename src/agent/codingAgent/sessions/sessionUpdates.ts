import { errorText } from '../../../shared/errors.ts';
import { createQueue } from '../../../shared/queue.ts';
import { logText } from '../../../shared/text.ts';
import type { CodingSessionRecord } from '../record/codingSession.ts';
import type { CodingStep } from '../record/codingStep.ts';
import type { SessionLog } from './sessionLog.ts';
import type { CodingAgentStore } from './store.ts';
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
  /** Adds a step to the session while no run is adding any. */
  addStep(session: CodingSessionRecord, step: CodingStep): Promise<void>;
  /** Adds something that the engineer has to know about the session, unless they have just been told. */
  addNote(session: CodingSessionRecord, text: string): Promise<void>;
  /**
   * Adds the question that the last run ended with to the steps. People may answer it hours later, and
   * the next run has to know what they are answering.
   */
  keepQuestion(ref: string): Promise<void>;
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

export function createSessionUpdates(store: CodingAgentStore, log: SessionLog): SessionUpdates {
  const listeners: ((event: CodingPageEvent) => void)[] = [];
  const notify = (event: CodingPageEvent) => listeners.forEach((listener) => listener(event));
  // Otherwise, two steps could get the same number.
  const oneByOne = createQueue();
  async function addNow({ ref, lastSeq }: CodingSessionRecord, step: CodingStep): Promise<void> {
    const steps = await log.read(ref);
    const seq = Math.max(store.session(ref)?.lastSeq ?? lastSeq, steps.at(-1)?.seq ?? 0) + 1;
    const event = { ...step, seq, at: new Date().toISOString() };
    log.append(ref, event);
    notify({ type: 'session', ref, event });
  }
  const updates: SessionUpdates = {
    on: (listener) => void listeners.push(listener),
    notify,
    async update(ref, change) {
      const session = store.session(ref);
      if (!session) return;
      const updatedAt = new Date().toISOString();
      await saved(store.putSession({ ...session, ...change, updatedAt }));
    },
    addStep: (session, step) => oneByOne(() => addNow(session, step)),
    async addNote(session, text) {
      const steps = await log.read(session.ref);
      const isNote = (step: CodingStep) => step.type === 'message' && step.isNote === true;
      const latest = steps.slice(steps.findLastIndex((step) => !isNote(step)) + 1);
      if (latest.some((step) => step.type === 'message' && step.text === text)) return;
      await updates.addStep(session, { type: 'message', text, isNote: true });
    },
    keepQuestion: (ref) =>
      oneByOne(async () => {
        const session = store.session(ref);
        if (!session?.openQuestion) return;
        await addNow(session, { type: 'message', text: session.openQuestion });
        void updates.update(ref, { openQuestion: null });
      }),
    note({ ticketKey, title }, what) {
      console.log(`[coding-agent] ${logText(ticketKey ?? title)}: ${what}`);
    },
  };
  return updates;
}
