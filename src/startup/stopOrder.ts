import { errorText } from '../shared/errors.ts';

/** What is stopped when the program quits, in this order. */
const STOP_ORDER = [
  'browserExtension',
  'mobilePublisher',
  'mobileQaDrain',
  'mobileQuestions',
  'codingAgent',
  'doorbell',
  'calendarWarmer',
  'repoManifestWarmer',
  'updateChecks',
] as const;

export type Stoppable = (typeof STOP_ORDER)[number];

export interface Stops {
  set(part: Stoppable, stop: () => void): void;
  /** Stops everything that is running, once, without waiting. */
  run(): void;
}

export function createStops(): Stops {
  const stops = new Map<Stoppable, () => void>();
  return {
    set: (part, stop) => void stops.set(part, stop),
    run() {
      for (const part of STOP_ORDER) {
        const stop = stops.get(part);
        stops.delete(part);
        try {
          stop?.();
        } catch (error) {
          console.warn(`[KELVO Desktop] Could not stop ${part}:`, errorText(error));
        }
      }
    },
  };
}
