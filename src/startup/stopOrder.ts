import { setTimeout as wait } from 'node:timers/promises';

import { errorText } from '../shared/errors.ts';

/** What is stopped when the program quits, in this order. */
export const STOP_ORDER = [
  'browserExtension',
  'mobilePublisher',
  'mobileQaDrain',
  'mobileQuestions',
  'codingAgent',
  'doorbell',
  'calendarWarmer',
  'repoManifestWarmer',
  'updateChecks',
  'speakerModel',
] as const;

type Stoppable = (typeof STOP_ORDER)[number];

/** Somebody who quits, or shuts the machine down, won't wait forever. */
const MAX_WAIT_MS = 10_000;

export interface Stops {
  /** If `stop` returns a promise, the program doesn't end before it, but at most a few seconds later. */
  set(part: Stoppable, stop: () => Promise<void> | void): void;
  /** Stops everything that is running, once. */
  run(): void;
  /** Resolves when the program may end. Undefined if it may end now. */
  ending(): Promise<void> | undefined;
}

export function createStops(): Stops {
  const stops = new Map<Stoppable, () => Promise<void> | void>();
  let ending: Promise<void> | undefined;
  return {
    set: (part, stop) => void stops.set(part, stop),
    run() {
      const ended: Promise<void>[] = [];
      for (const part of STOP_ORDER) {
        const stop = stops.get(part);
        stops.delete(part);
        try {
          const end = stop?.();
          if (end) ended.push(end);
        } catch (error) {
          console.warn(`[KELVO Desktop] Could not stop ${part}:`, errorText(error));
        }
      }
      if (ended.length === 0) return;
      const inTime = wait(MAX_WAIT_MS, undefined, { ref: false });
      ending = Promise.race([Promise.allSettled(ended), inTime]).then(() => {
        ending = undefined;
      });
    },
    ending: () => ending,
  };
}
