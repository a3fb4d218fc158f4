import { errorText } from '../../../shared/errors.ts';

/**
 * The calls of a turn arrive together, but each relies on what the previous ones did to the files.
 * Calls that touch files therefore run one at a time.
 */
export interface ToolQueue {
  inTurn<Result>(work: () => Promise<Result>): Promise<Result>;
  /**
   * For work that a call's result doesn't have to wait for. The model gets the result, and the next
   * call waits. Left out once the signal has fired.
   */
  defer(work: () => Promise<unknown>): void;
  /** Resolves once there is nothing left to do. */
  settled(): Promise<void>;
}

export function createToolQueue(signal: AbortSignal): ToolQueue {
  let last = Promise.resolve();
  const deferred: (() => Promise<unknown>)[] = [];

  async function runDeferred(): Promise<void> {
    for (let work = deferred.shift(); work; work = deferred.shift()) {
      if (signal.aborted) continue;
      try {
        await work();
      } catch (error) {
        console.warn('[coding-agent] a change could not be recorded:', errorText(error));
      }
    }
  }

  return {
    inTurn(work) {
      const result = last.then(work);
      last = result.then(runDeferred, runDeferred);
      return result;
    },
    defer: (work) => void deferred.push(work),
    settled: () => last,
  };
}
