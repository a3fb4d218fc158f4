import type { CodingRunRequest } from '../record/codingRun.ts';
import type { CodingStepEvent } from '../record/codingStep.ts';
import { toProgress } from './progress.ts';

/** A hanging relay must not keep a question, or the end of a run, from the engineer at the desk. */
const TIMEOUT_MS = 5_000;

/** Reports a run to the phone turn by turn, without holding up the run. */
export function createTurnFeed(onTurn: CodingRunRequest['onTurn']) {
  let turn: CodingStepEvent[] = [];
  let delivery: Promise<unknown> = Promise.resolve();

  function flush(): void {
    const progress = toProgress(turn);
    turn = [];
    if (progress.steps.length === 0 && !progress.moreFiles) return;
    delivery = delivery.then(() => onTurn(progress)).catch(() => undefined);
  }

  return {
    add: (event: CodingStepEvent) => void turn.push(event),
    flush,
    /** Waits until the phone has received everything so far, so that later messages arrive in order. */
    async settle(): Promise<void> {
      flush();
      const late = new Promise((resolve) => setTimeout(resolve, TIMEOUT_MS).unref());
      await Promise.race([delivery, late]);
    },
  };
}
