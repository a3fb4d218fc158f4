import type { ToolLoopUsage } from '../../../models/pricing.ts';
import type { ProviderId } from '../../../models/providerIds.ts';
import { maskedError } from '../../../shared/failureText.ts';
import { withCost } from '../../../shared/llmErrors.ts';
import type { AgentChunk, GateFn, ToolLoopRequest, ToolLoopResult } from '../contracts.ts';
import { normaliseProviderError } from '../providerErrors.ts';
import type { ModelTurn } from './conversation.ts';
import { createLaterRun, isForLater } from './laterRuns.ts';
import type { RunDeadline } from './runDeadline.ts';
import {
  createRunReport,
  keysOf,
  type OwnEvents,
  type RunOutcome,
  type RunReport,
} from './runReport.ts';

export interface RunProvider<Turn extends ModelTurn> {
  readonly provider: ProviderId;
  readonly deadline: RunDeadline;
  readonly ownEvents?: OwnEvents<Turn> | undefined;
  /** What telemetry calls a failure. Defaults to "API_ERROR". */
  readonly errorCodeOf?: ((failure: Error) => string) | undefined;
}

/** A run in progress. */
export interface LiveRun<Turn extends ModelTurn> {
  /** How far the run has got. Its driver keeps this up to date. */
  readonly state: { -readonly [Field in keyof RunOutcome]: RunOutcome[Field] };
  readonly report: RunReport<Turn>;
  readonly emitChunk: (kind: AgentChunk['kind'], text: string) => void;
  /** The request's gate. The time that a person takes to decide doesn't count towards the deadline. */
  readonly gate: GateFn;
  /** Waits until the run may send its next request. */
  readonly turn: () => Promise<void>;
  /** Call this when the terminal tool has run. */
  readonly onDelivery: () => void;
}

/**
 * How long a run may continue after its delivery, which somebody is waiting for. On Anthropic, the model
 * still says something after it.
 */
const AFTER_DELIVERY_MS = 5000;

/**
 * Drives a run to its end within its deadline, and reports its start and its result: on the console, in
 * telemetry and to observers.
 */
export async function reportRun<Turn extends ModelTurn>(
  request: ToolLoopRequest,
  { provider, deadline, ownEvents, errorCodeOf = () => 'API_ERROR' }: RunProvider<Turn>,
  drive: (run: LiveRun<Turn>) => Promise<void>,
): Promise<ToolLoopResult> {
  const report = createRunReport(provider, request, ownEvents);
  const emitChunk = (kind: AgentChunk['kind'], text: string): void =>
    request.onChunk?.({ kind, text });
  const state: LiveRun<Turn>['state'] = {
    text: '',
    model: request.model,
    numTurns: 0,
    usage: { inputTokens: 0, outputTokens: 0 },
    terminalToolCalled: false,
    forcedAttempted: false,
    cappedOut: false,
  };
  const gate: GateFn = (name, input) => deadline.excluding(() => request.gate(name, input));
  const onDelivery = (): void => {
    state.terminalToolCalled = true;
    deadline.limitTo(AFTER_DELIVERY_MS);
  };

  const laterRun = isForLater(request) ? createLaterRun(provider) : undefined;
  const turn = async (): Promise<void> => {
    if (laterRun) await deadline.excluding(laterRun.turn);
  };

  emitChunk('status', 'Thinking…');
  await report.emitStart();
  let errorCode: string | undefined;
  try {
    await deadline.within(drive({ state, report, emitChunk, gate, turn, onDelivery }));
  } catch (failure) {
    report.logFailure(failure, state.numTurns);
    const isLate = deadline.signal.aborted;
    const error = isLate
      ? (deadline.signal.reason as Error)
      : maskedError(normaliseProviderError(provider, failure), keysOf(request));
    errorCode = isLate ? 'TIMEOUT' : errorCodeOf(error);
    if (!state.terminalToolCalled) {
      try {
        emitChunk('error', error.message);
      } catch {
        // The sink itself may have ended the run.
      }
      await report.emitFailure(errorCode);
      throw hasCost(state.usage) ? withCost(error) : error;
    }
  } finally {
    deadline.stop();
    laterRun?.end();
  }

  await report.emitSuccess(state, errorCode);
  const { text, model, numTurns, usage, cappedOut, terminalToolCalled } = state;
  if (text) emitChunk('result', text);
  emitChunk('status', 'Done.');
  const hitTurnLimit = cappedOut && !terminalToolCalled && !text;
  return { text, usage, numTurns, model, hitTurnLimit, errorCode };
}

const hasCost = (usage: ToolLoopUsage): boolean =>
  Object.values(usage).some((tokens) => tokens > 0);
