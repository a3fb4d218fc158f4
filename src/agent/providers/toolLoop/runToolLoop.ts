/*
 * Drives one run of a model with tools: it asks, runs the calls of the turn, hands their replies
 * to the conversation and asks again. The closures in `runToolLoop` share the counters, the usage
 * sum and the fallback state, so the last request carries on from what earlier turns left.
 * Progress goes to `onChunk` and measurements to the report, which also hears of a failure before
 * it is thrown.
 */
import { maskedError } from '../../../shared/failureText.ts';
import { withTransientRetry } from '../../../shared/transientRetry.ts';
import type { AgentChunk, ToolLoopRequest, ToolLoopResult, ToolLoopUsage } from '../contracts.ts';
import { callWithModelFallback, newModelFallbackState } from '../modelFallback.ts';
import { normaliseProviderError } from '../providerErrors.ts';
import type { ProviderId } from '../providerIds.ts';
import type { Conversation, LastAsk, ModelTurn, RequestedCall } from './conversation.ts';
import type { RunDeadline } from './runDeadline.ts';
import { createRunReport, type OwnEvents } from './runReport.ts';
import { createToolCaller } from './toolCaller.ts';

const SAFE_DEFAULT_MAX_TURNS = 4;

export interface LoopProvider<Turn extends ModelTurn> {
  readonly provider: ProviderId;
  readonly conversation: Conversation<Turn>;
  readonly deadline: RunDeadline;
  readonly ownEvents?: OwnEvents<Turn> | undefined;
}

/**
 * Lets the model call tools turn by turn until it answers in prose, delivers through the terminal
 * tool or has used up its turns. A run that has a terminal tool and ends without it gets one more
 * request that forces it.
 */
export async function runToolLoop<Turn extends ModelTurn>(
  request: ToolLoopRequest,
  { provider, conversation, deadline, ownEvents }: LoopProvider<Turn>,
): Promise<ToolLoopResult> {
  const { forcedTerminalTool, fallbackModel, gate } = request;
  // NaN, infinity, zero and negative limits become 4; 2.9 becomes 2. A limit of 0.5 becomes 0,
  // which still allows one turn, because the limit is compared only after a turn's calls have run.
  const effectiveMaxTurns =
    Number.isFinite(request.maxTurns) && request.maxTurns > 0
      ? Math.floor(request.maxTurns)
      : SAFE_DEFAULT_MAX_TURNS;
  const report = createRunReport(provider, request, ownEvents);
  const execCall = createToolCaller(
    request.tools,
    // The time in which a person makes up their mind is not the run's.
    (name, input) => deadline.excluding(() => gate(name, input)),
    report,
  );
  const state = newModelFallbackState(request.model);
  const usage: ToolLoopUsage = { inputTokens: 0, outputTokens: 0 };
  let numTurns = 0;
  let finalText = '';
  let terminalToolCalled = false;
  let forcedAttempted = false;
  let cappedOut = false;

  const tell = (kind: AgentChunk['kind'], what: string): void =>
    request.onChunk?.({ kind, text: what });
  const announce = ({ name }: RequestedCall): void => tell('tool', `Calling ${name}…`);

  // The retries sit inside the model fallback, which therefore sees a failure only once they have
  // given up on it.
  const ask = (model: string, last?: LastAsk): Promise<Turn> =>
    withTransientRetry(() => conversation.ask(model, last), { onRetry: report.gatherRetryLog });

  const run = async (call: RequestedCall): Promise<string> => {
    const reply = await execCall(call, numTurns);
    // A denied, unknown or throwing terminal tool doesn't count as delivered, so the run can go
    // on. One that returns a result marked as an error does count.
    if (reply.completed && call.name === forcedTerminalTool) terminalToolCalled = true;
    return reply.text;
  };

  /** The run's last request. Nobody reads what its calls reply, so only a forced one has them run. */
  const askLast = async (): Promise<string> => {
    // This request comes on top of the limit: a run capped at 4 turns reports 5.
    numTurns += 1;
    forcedAttempted = Boolean(forcedTerminalTool);
    // It goes straight to the model that is active by now, without another fallback.
    const turn = await ask(state.activeModel, { force: forcedTerminalTool, atLimit: cappedOut });
    accumulateUsage(usage, turn.usage);
    for (const call of forcedAttempted ? turn.calls : []) {
      announce(call);
      await run(call);
    }
    return turn.text;
  };

  const converse = async (): Promise<void> => {
    for (;;) {
      numTurns += 1;
      const askedAt = Date.now();
      const turn = await callWithModelFallback((model) => ask(model), {
        state,
        fallbackModel,
        provider,
        onFallback: report.emitModelFallback,
      });
      accumulateUsage(usage, turn.usage);
      await report.emitTurnTrace(numTurns, turn, Date.now() - askedAt);
      for (const text of turn.said) tell('assistant', text);

      if (turn.calls.length === 0) {
        // The prose stays the run's text even if a forced request follows, whose own text is
        // dropped.
        finalText = turn.text;
        if (forcedTerminalTool) {
          conversation.addDemand(turn, forcedTerminalTool);
          await askLast();
        }
        return;
      }

      turn.calls.forEach(announce);
      // The calls of a turn run side by side, but `Promise.all` keeps their replies in the order
      // of the calls, as `addReplies` requires. One call that rejects, as when the gate throws,
      // fails the run.
      conversation.addReplies(turn, await Promise.all(turn.calls.map(run)));
      // Checked before the limit, so that a delivery in the last allowed turn doesn't count as
      // capped.
      if (terminalToolCalled) return;
      if (numTurns >= effectiveMaxTurns) {
        // Has to be set before `askLast`, which passes it on as `atLimit`.
        cappedOut = true;
        finalText = await askLast();
        if (finalText) tell('assistant', finalText);
        return;
      }
    }
  };

  tell('status', 'Thinking…');
  await report.emitStart(effectiveMaxTurns);
  try {
    await deadline.within(converse());
  } catch (failure) {
    // Once the time is up, the deadline's reason is thrown, whatever error came out of the aborted
    // work.
    const isLate = deadline.signal.aborted;
    const error = isLate
      ? (deadline.signal.reason as Error)
      : maskedError(normaliseProviderError(provider, failure));
    report.logFailure(failure, numTurns);
    try {
      tell('error', error.message);
    } catch {
      // It may be the sink that ended the run.
    }
    await report.emitFailure(isLate ? 'TIMEOUT' : 'API_ERROR');
    throw error;
  } finally {
    deadline.stop();
  }

  await report.emitSuccess({
    model: state.activeModel,
    numTurns,
    usage,
    terminalToolCalled,
    forcedAttempted,
    cappedOut,
  });
  if (finalText) tell('result', finalText);
  tell('status', 'Done.');
  return {
    text: finalText,
    usage,
    numTurns,
    model: state.activeModel,
    hitTurnLimit: cappedOut && !terminalToolCalled && !finalText,
  };
}

/**
 * The two optional counts stay undefined until a turn reports more than zero, so an absent count
 * isn't turned into 0.
 */
function accumulateUsage(sum: ToolLoopUsage, one: ToolLoopUsage): void {
  sum.inputTokens += one.inputTokens;
  sum.outputTokens += one.outputTokens;
  for (const field of ['cacheReadInputTokens', 'reasoningTokens'] as const) {
    const tokens = one[field];
    if (tokens) sum[field] = (sum[field] ?? 0) + tokens;
  }
}
