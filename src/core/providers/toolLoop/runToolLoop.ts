import type { ToolLoopUsage } from '../../../models/pricing.ts';
import { failureClassOf } from '../../../shared/llmErrors.ts';
import { askUntilAnswered } from '../askUntilAnswered.ts';
import type { ToolLoopRequest, ToolLoopResult } from '../contracts.ts';
import { callWithModelFallback, newModelFallbackState } from '../modelFallback.ts';
import { AnswerInterrupted } from '../noAnswer.ts';
import { normaliseProviderError } from '../providerErrors.ts';
import type { Conversation, LastRequest, ModelTurn, RequestedCall } from './conversation.ts';
import { isForLater, noteAnswer, noteRateLimit, patienceOf } from './laterRuns.ts';
import { type LiveRun, reportRun, type RunProvider } from './reportRun.ts';
import { createToolCaller } from './toolCaller.ts';

const SAFE_DEFAULT_MAX_TURNS = 4;

interface LoopProvider<Turn extends ModelTurn> extends RunProvider<Turn> {
  readonly conversation: Conversation<Turn>;
}

/**
 * Lets the model call tools, turn by turn, until it answers in prose, delivers through the terminal
 * tool or runs out of turns. If the run has a terminal tool and ends without calling it, one more
 * request forces the call.
 */
export function runToolLoop<Turn extends ModelTurn>(
  request: ToolLoopRequest,
  loop: LoopProvider<Turn>,
): Promise<ToolLoopResult> {
  return reportRun(request, loop, (run) => converse(request, loop, run));
}

async function converse<Turn extends ModelTurn>(
  request: ToolLoopRequest,
  { provider, conversation, deadline }: LoopProvider<Turn>,
  run: LiveRun<Turn>,
): Promise<void> {
  const { forcedTerminalTool, nothingToDeliver, fallbackModel } = request;
  const { state, report, emitChunk } = run;
  const maxTurns =
    Number.isFinite(request.maxTurns) && request.maxTurns > 0
      ? Math.floor(request.maxTurns)
      : SAFE_DEFAULT_MAX_TURNS;
  report.logTurnCap(maxTurns);
  const models = newModelFallbackState(request.model);
  const execCall = createToolCaller(request, run, maxTurns);
  const announce = ({ name }: RequestedCall): void => emitChunk('tool', `Calling ${name}…`);

  const askOnce = async (model: string, last?: LastRequest): Promise<Turn> => {
    const askInTurn = async (): Promise<Turn> => {
      await run.turn();
      deadline.signal.throwIfAborted();
      return await conversation.ask(model, last);
    };
    const turn = await askUntilAnswered(askInTurn, {
      patience: patienceOf(request),
      signal: deadline.signal,
      // Nobody is waiting, and what the run has found so far has been paid for.
      makeWait: isForLater(request) ? deadline.excluding : undefined,
      normalise: (failure) => normaliseProviderError(provider, failure),
      onRetry(retry, failure) {
        if (failureClassOf(failure) === 'RATE_LIMIT') noteRateLimit(provider);
        report.gatherRetryLog(retry, failure);
      },
    });
    noteAnswer(provider);
    accumulateUsage(state.usage, turn.usage);
    return turn;
  };
  /** Whatever interrupted the model is usually gone when the same request is sent again. */
  const ask = async (model: string, last?: LastRequest): Promise<Turn> => {
    const turn = await askOnce(model, last);
    return turn.interruption ? await askOnce(model, last) : turn;
  };

  /** The text is the run's answer, unless a tool receives that. Half an answer is none. */
  const endWith = ({ text, interruption }: Turn): void => {
    if (interruption && !forcedTerminalTool) throw new AnswerInterrupted(interruption);
    state.text = interruption ? '' : text;
  };

  /**
   * Makes the run's last request. Nobody reads the replies to its calls, so only a forced call is
   * carried out.
   */
  const askLast = async (): Promise<Turn> => {
    state.numTurns += 1;
    request.onTurn?.();
    state.forcedAttempted = Boolean(forcedTerminalTool);
    const last = { force: forcedTerminalTool, atLimit: state.cappedOut };
    const turn = await ask(models.activeModel, last);
    for (const call of state.forcedAttempted ? turn.calls : []) {
      announce(call);
      await execCall(call);
    }
    return turn;
  };

  for (;;) {
    state.numTurns += 1;
    request.onTurn?.();
    const askedAt = Date.now();
    const turn = await callWithModelFallback((model) => ask(model), {
      state: models,
      fallbackModel,
      provider,
      onFallback: report.emitModelFallback,
    });
    state.model = models.activeModel;
    await report.emitTurnTrace(state.numTurns, turn, Date.now() - askedAt);
    for (const text of turn.textParts) emitChunk('assistant', text);

    if (turn.calls.length === 0) {
      endWith(turn);
      if (!forcedTerminalTool || saysNothing(turn.text, nothingToDeliver)) return;
      conversation.addDemand(turn, forcedTerminalTool);
      await askLast();
      return;
    }

    turn.calls.forEach(announce);
    const results = await Promise.all(turn.calls.map(execCall));
    conversation.addReplies(turn, results);
    if (state.terminalToolCalled) return;
    if (state.numTurns >= maxTurns) {
      state.cappedOut = true;
      const turn = await askLast();
      if (turn.text) emitChunk('assistant', turn.text);
      endWith(turn);
      return;
    }
  }
}

/** Models put the word in quotes, as the prompt does, and some add a reason before or after it. */
function saysNothing(text: string, word: string | undefined): boolean {
  const words = text.match(/\w+/g) ?? [];
  return word !== undefined && (words[0] === word || words.at(-1) === word);
}

function accumulateUsage(sum: ToolLoopUsage, one: ToolLoopUsage): void {
  sum.inputTokens += one.inputTokens;
  sum.outputTokens += one.outputTokens;
  for (const field of ['cacheReadInputTokens', 'reasoningTokens'] as const) {
    const tokens = one[field];
    if (tokens) sum[field] = (sum[field] ?? 0) + tokens;
  }
}
