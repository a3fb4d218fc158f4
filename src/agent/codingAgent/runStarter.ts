import type { GoogleModelsClient } from '../../core/providers/google/client.ts';
import type { KelvoTool } from '../../core/tools/toolTypes.ts';
import { errorText } from '../../shared/errors.ts';
import type { UserId } from '../../shared/ids.ts';
import type { CodingRun, CodingRunOutcome, CodingRunRequest } from './codingRun.ts';
import type { CodingSessionRecord } from './codingSession.ts';
import { startCodingRun } from './ownLoop/run.ts';

/** What one run may spend. A session that needs more is resumed by the engineer. */
export const CODING_RUN_CAP_USD = 2;

export interface RunStarterParts {
  /** None without a key. */
  readonly client: () => GoogleModelsClient | undefined;
  readonly model: () => string;
  /** What a run can look things up with, for the account that started its session. */
  readonly contextTools: (userId: UserId | null) => Promise<KelvoTool[]>;
  /** What that account's engineer is called. */
  readonly engineerName: (userId: UserId | null) => string | undefined;
  readonly sandboxExec: string;
  /** Folders that no command of a run may read. */
  readonly hidden: readonly string[];
}

/** Starts runs with the key, the model and the tools of the moment. */
export function createRunStarter(parts: RunStarterParts) {
  const { client, model, contextTools, engineerName, sandboxExec, hidden } = parts;
  return ({ userId = null }: CodingSessionRecord, request: CodingRunRequest): CodingRun => {
    const failed = (detail: string): CodingRunOutcome => ({
      status: 'failed',
      message: '',
      detail,
      costUsd: 0,
      events: [],
      lastSeq: request.startSeq,
      modelTurns: 0,
    });
    const google = client();
    if (!google) {
      const detail = 'No Google AI key is set in Kelvo. Add one in Settings → AI provider.';
      return { done: Promise.resolve(failed(detail)), stop: () => undefined };
    }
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
        client: google,
        model: model(),
        engineer: engineerName(userId),
        contextTools: tools,
        capUsd: CODING_RUN_CAP_USD,
        sandboxExec,
        hidden,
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
