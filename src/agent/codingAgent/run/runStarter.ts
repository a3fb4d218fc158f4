import type { GoogleModelsClient } from '../../../core/providers/google/client.ts';
import type { KelvoTool } from '../../../core/tools/toolTypes.ts';
import { errorText } from '../../../shared/errors.ts';
import type { UserId } from '../../../shared/ids.ts';
import type { CodingRun, CodingRunOutcome, CodingRunRequest } from '../record/codingRun.ts';
import type { CodingSessionRecord } from '../record/codingSession.ts';
import { startCodingRun } from './run.ts';

/** The most that one run may spend. If a session needs more, the engineer has to resume it. */
export const CODING_RUN_CAP_USD = 2;

export interface RunStarterParts {
  /** Returns undefined if there is no key. */
  readonly client: () => GoogleModelsClient | undefined;
  readonly model: () => string;
  /** Returns the tools for looking things up, for the account that started the session. */
  readonly contextTools: (userId: UserId | null) => Promise<KelvoTool[]>;
  /** Returns the name of that account's engineer. */
  readonly engineerName: (userId: UserId | null) => string | undefined;
  readonly sandboxExec: string;
  /** Folders that no command of a run may read. */
  readonly hidden: readonly string[];
}

const NO_KEY = 'No Google AI key is set in Kelvo. Add one in Settings → Models.';

/**
 * Returns a function that starts runs with the current model and tools. A run may wait for the engineer
 * for days, so it uses the key that is set at each of its calls.
 */
export function createRunStarter(parts: RunStarterParts) {
  const { client, model, contextTools, engineerName, sandboxExec, hidden } = parts;
  return (
    { userId = null, repoPath }: CodingSessionRecord,
    request: CodingRunRequest,
  ): CodingRun => {
    const failed = (detail: string): CodingRunOutcome => ({
      status: 'failed',
      message: '',
      detail,
      costUsd: 0,
      events: [],
      lastSeq: request.startSeq,
      modelTurns: 0,
    });
    if (!client()) return { done: Promise.resolve(failed(NO_KEY)), stop: () => undefined };
    const generateContent: GoogleModelsClient['models']['generateContent'] = async (call) => {
      const google = client();
      if (!google) throw new Error(NO_KEY);
      return await google.models.generateContent(call);
    };
    let run: CodingRun | undefined;
    let isStopped = false;
    const start = async (): Promise<CodingRunOutcome> => {
      let tools: KelvoTool[];
      try {
        tools = await contextTools(userId);
      } catch (error) {
        return failed(`Kelvo's context tools could not load: ${errorText(error)}`);
      }
      run = startCodingRun({
        ...request,
        client: { models: { generateContent } },
        model: model(),
        engineer: engineerName(userId),
        contextTools: tools,
        capUsd: CODING_RUN_CAP_USD,
        sandboxExec,
        // Git doesn't always know where the engineer's own checkout is.
        hidden: [...hidden, ...(repoPath === null ? [] : [repoPath])],
      });
      if (isStopped) run.stop();
      return await run.done;
    };
    return {
      done: start(),
      stop() {
        isStopped = true;
        run?.stop();
      },
    };
  };
}
