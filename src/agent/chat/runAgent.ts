/*
 * Answers one question in the chat by running the model with the tools that the stored keys allow.
 * It checks the key, collects the engineer's sources, and hands them to `runTools` together with
 * the gate that asks before anything is written. Progress goes out through `onChunk` while the run
 * works; the final text is returned. A failed run is remembered for its provider, shown as a chunk
 * and then thrown on to the caller.
 */
import type { AgentContext } from '../../core/context/agentContext.ts';
import { connectorsOf, meetingsOf, userNameOf } from '../../core/context/runSources.ts';
import { handoffWriter } from '../../core/meetings/handoffWriter.ts';
import type { AgentChunk } from '../../core/providers/contracts.ts';
import { NoAnswer } from '../../core/providers/noAnswer.ts';
import { bindTools } from '../../core/run/bindTools.ts';
import { CHAT_TIME_LIMIT_MS } from '../../core/run/chatTimeLimit.ts';
import { lacksKey } from '../../core/run/engine.ts';
import { AgentSdkMissing } from '../../core/run/failureCode.ts';
import { runTools } from '../../core/run/runTools.ts';
import type { Engine } from '../../core/run/toolRun.ts';
import { newRunId } from '../../core/telemetry/runId.ts';
import { KELVO_TOOLS, offeredToolNames } from '../../core/tools/registry.ts';
import { resolveSystemPrompt } from '../../data/config/builtInBundle.ts';
import type { ProviderId } from '../../models/providerIds.ts';
import { errorText } from '../../shared/errors.ts';
import type { UserId } from '../../shared/ids.ts';
import { classifyLlmError } from '../../shared/llmErrors.ts';
import { todayIs } from '../../shared/localTime.ts';
import { createChatGate, type RequestPermission } from './chatGate.ts';
import { CHAT_TOOL_GROUPS } from './chatTools.ts';

/**
 * A run that still calls tools after this many steps ends in an error and not in a partial answer.
 */
const MAX_TURNS = 12;

const NO_ANSWER = 'The model gave no answer. Ask again.';

/** The local server needs no key. */
const KEY_LABELS: Readonly<Record<Exclude<ProviderId, 'local'>, string>> = {
  anthropic: 'Anthropic',
  openai: 'OpenAI',
  google: 'Google',
};

/** One question from the engineer, with the conversation before it. */
interface ChatTurn {
  /**
   * The conversation is already flattened into this one text.
   */
  readonly prompt: string;
  /** Whose meetings the answer may use. */
  readonly userId: UserId | undefined;
  /**
   * Called by the gate, and only for tools that write. The run stands still until it settles.
   */
  readonly requestPermission: RequestPermission;
  /**
   * Also receives the text of a failure, before the error is thrown.
   */
  readonly onChunk: (chunk: AgentChunk) => void;
}

/** The current provider has no key. */
export class NoKey extends Error {}

/** Returns the answer. If it fails, the error is also sent as a chunk, and is safe to show. */
export async function runAgent(
  context: AgentContext,
  engine: Engine,
  turn: ChatTurn,
): Promise<string> {
  const { keyStore, statusStore, telemetry } = context;
  const { prompt, userId, requestPermission, onChunk } = turn;
  const { provider } = engine;
  // This comes before the run has an id, so a missing key leaves no telemetry and no remembered
  // failure. The error has its own class, so a caller can tell it from a failed run.
  if (lacksKey(engine)) {
    const text = `No ${KEY_LABELS[engine.provider]} API key available (BYOK). Connect your key in settings.`;
    onChunk({ kind: 'error', text });
    throw new NoKey(text);
  }

  // In transcripts and action items, the engineer only appears by name.
  const userName = userNameOf(context, userId);
  // Starts with a space because it follows the sentence with today's date. Without a known name it
  // is empty, and the prompt just has the date.
  const asker = userName ? ` The user is ${userName}.` : '';
  const runId = newRunId();
  const startedAt = Date.now();
  // Tools are chosen by the keys present now, so a service that is connected later counts from the
  // next question on.
  const tools = bindTools(KELVO_TOOLS, offeredToolNames(CHAT_TOOL_GROUPS, keyStore), {
    calendar: context.calendar,
    repoServices: context.repoServices,
    compactRepoMap: context.warmed.read(userId).repoMap || undefined,
    meetings: await meetingsOf(context, userId),
    connectors: connectorsOf(context),
    handoffsDir: context.handoffsDir,
    handoffWriter,
  });
  try {
    // The prompt opens with the date, so that the model can work out words like "yesterday"; the
    // question follows after a blank line.
    const { text, hitTurnLimit } = await runTools({
      engine,
      role: 'chat',
      runId,
      systemPrompt: resolveSystemPrompt(context.getBundle(), 'chat'),
      userPrompt: `${todayIs()}${asker}\n\n${prompt}`,
      tools,
      webSearch: true,
      maxTurns: MAX_TURNS,
      timeLimitMs: CHAT_TIME_LIMIT_MS[provider],
      gate: createChatGate({ runId, requestPermission, telemetry }),
      telemetry,
      onChunk,
    });
    // The provider has replied, so an older failure no longer holds. The two checks below still
    // throw into the catch, which reports them like any other failure.
    statusStore.clear(provider);
    if (hitTurnLimit) {
      throw new Error(`No answer after ${MAX_TURNS} steps. Ask for less at once.`);
    }
    // White space alone counts as no answer, so the engineer never gets an empty bubble that looks
    // like success.
    if (!text.trim()) throw new NoAnswer();
    return text;
  } catch (failure) {
    // The internal error is replaced by a sentence for the engineer before it is recorded, sent
    // and thrown, so all three carry the same text.
    const error = failure instanceof NoAnswer ? new Error(NO_ANSWER) : failure;
    statusStore.record(provider, classifyLlmError(error), startedAt);
    onChunk({ kind: 'error', text: failedText(error) });
    throw error;
  }
}

/**
 * The prefix is only for the chunk. The thrown error keeps its bare text, as in "Agent loop
 * failed: " followed by that text.
 */
function failedText(error: unknown): string {
  const what =
    error instanceof AgentSdkMissing
      ? "Anthropic's agent SDK could not be loaded; this build probably lacks its program"
      : 'Agent loop failed';
  return `${what}: ${errorText(error)}`;
}
