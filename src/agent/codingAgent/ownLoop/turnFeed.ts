import type { CodingRunRequest } from '../codingRun.ts';
import type { CodingStepEvent } from '../codingStep.ts';
import { toProgress } from './progress.ts';

/** A relay that hangs must not keep a question or the end of a run from the engineer at the desk. */
const TIMEOUT_MS = 5_000;

/** Tells the phone of a run turn by turn, without holding the run up. */
export function createTurnFeed(onTurn: CodingRunRequest['onTurn']) {
  let turn: CodingStepEvent[] = [];
  let told: Promise<unknown> = Promise.resolve();

  function flush(): void {
    const progress = toProgress(turn);
    turn = [];
    if (progress.steps.length === 0 && !progress.moreFiles) return;
    told = told.then(() => onTurn(progress)).catch(() => undefined);
  }

  return {
    add: (event: CodingStepEvent) => void turn.push(event),
    flush,
    /** Whatever the phone hears next then comes after what led to it. */
    async settle(): Promise<void> {
      flush();
      const late = new Promise((resolve) => setTimeout(resolve, TIMEOUT_MS).unref());
      await Promise.race([told, late]);
    },
  };
}
