import { errorText } from '../../../shared/errors.ts';

/**
 * The calls of a turn come together, but each counts on what those before it did to the files: so
 * those that touch files run one at a time.
 */
export interface ToolQueue {
  inTurn<Result>(work: () => Promise<Result>): Promise<Result>;
  /** For what a call's result needn't wait for: the model gets it, and the next call waits. */
  afterwards(work: () => Promise<void>): void;
  /** Once there is nothing left to do. */
  settled(): Promise<void>;
}

export function createToolQueue(signal: AbortSignal): ToolQueue {
  let last = Promise.resolve();
  const left: (() => Promise<void>)[] = [];

  async function doWhatIsLeft(): Promise<void> {
    for (let work = left.shift(); work; work = left.shift()) {
      try {
        await work();
      } catch (error) {
        if (signal.aborted) continue;
        console.warn('[coding-agent] a change could not be recorded:', errorText(error));
      }
    }
  }

  return {
    inTurn(work) {
      const result = last.then(work);
      last = result.then(doWhatIsLeft, doWhatIsLeft);
      return result;
    },
    afterwards: (work) => void left.push(work),
    settled: () => last,
  };
}
