/*
 * Runs a model with tools to answer one follow-up on a card and returns the reply or a failure.
 * The reply doesn't come back from `runTools`: the reply tool hands its arguments to `onReply`,
 * which collects the usable ones while the run is going on. The report is created first, its hooks
 * are bound to the tools, and each way out ends it exactly once before the result is returned.
 */
import type { KeyedProvider } from '../../core/providers/keyValidation.ts';
import { bindTools } from '../../core/run/bindTools.ts';
import { CHAT_TIME_LIMIT_MS } from '../../core/run/chatTimeLimit.ts';
import { lacksKey } from '../../core/run/engine.ts';
import { failureCode, REPORTED_CLASSES } from '../../core/run/failureCode.ts';
import { runTools } from '../../core/run/runTools.ts';
import type { ToolRunResult } from '../../core/run/toolRun.ts';
import { KELVO_TOOLS, offeredToolNames, type ToolGroup } from '../../core/tools/registry.ts';
import {
  buildCardChatUserPrompt,
  EMIT_CARD_REPLY_TOOL,
} from '../../data/prompts/cardChatPrompt.ts';
import { errorText } from '../../shared/errors.ts';
import { failureClassOf } from '../../shared/llmErrors.ts';
import { logText } from '../../shared/text.ts';
import type {
  CardChatDeps,
  CardChatErrorCode,
  CardChatFailure,
  CardChatRequest,
  CardChatResult,
} from './cardChat.ts';
import { createCardChatReport } from './cardChatReport.ts';
import { type CardReplyPayload, normalizeReply } from './normalizeReply.ts';

/** Guards against runs that never end. What normally sets the pace is the system prompt. */
const MAX_TURNS = 8;

/** The tools that a card's chat may call. They only read. */
export const CARD_CHAT_TOOL_GROUPS = [
  'meetings',
  'repo',
  'connector',
  'cardChat',
] as const satisfies readonly ToolGroup[];

/**
 * The text for every code that `FAILURE_TEXTS` doesn't list.
 */
const RUN_FAILED = 'The local agent run failed. Try again.';
const FAILURE_TEXTS: Partial<Record<CardChatErrorCode, string>> = {
  SDK_LOAD_FAILED: 'The local agent runtime failed to load.',
  EMIT_MISSING: 'The agent finished without producing a reply. Try again.',
};

/**
 * Typed as a full `Record`, so a new keyed provider doesn't compile until it has a name here.
 */
const KEY_NAMES: Readonly<Record<KeyedProvider, string>> = {
  anthropic: 'Claude',
  openai: 'OpenAI',
  google: 'Google',
};

/**
 * Answers one follow-up on a card. Only what the model delivers through its reply tool counts; any
 * other text is dropped. Every failure is returned, never thrown.
 */
export async function runCardChat(
  request: CardChatRequest,
  deps: CardChatDeps,
): Promise<CardChatResult> {
  const { engine, systemPrompt, sources, telemetry, runId } = deps;
  const { mode } = request;
  const userPrompt = buildCardChatUserPrompt(request);
  // Created before the key check, so that a missing key is reported as well.
  const report = createCardChatReport(request, userPrompt, deps);

  // The way out for all failures. `details` is spread last so that it can replace the general
  // text, as the missing key does. `run` is passed only if the model's run finished, and lets the
  // report include its tokens.
  async function fail(
    errorCode: CardChatErrorCode,
    details: Partial<CardChatFailure> = {},
    run?: ToolRunResult,
  ): Promise<CardChatResult> {
    await report.end({ errorCode, run });
    const error = FAILURE_TEXTS[errorCode] ?? RUN_FAILED;
    return { ok: false, error, errorCode, provider: engine.provider, ...details };
  }

  if (lacksKey(engine)) {
    const error = `No ${KEY_NAMES[engine.provider]} API key is configured. Add it in Settings.`;
    return fail('NO_KEY', { error, errorClass: 'NO_KEY' });
  }

  const replies: CardReplyPayload[] = [];
  // Returns whether the arguments were usable. Unusable ones aren't kept, so they can't displace a
  // good reply that came earlier.
  function onReply(args: unknown): boolean {
    const reply = normalizeReply(args, mode);
    if (reply) replies.push(reply);
    return reply !== null;
  }
  let run: ToolRunResult;
  try {
    run = await runTools({
      engine,
      role: 'cardChat',
      runId,
      systemPrompt,
      userPrompt,
      tools: bindTools(
        KELVO_TOOLS,
        offeredToolNames(CARD_CHAT_TOOL_GROUPS, sources.connectors?.keyStore),
        { ...sources, onReply },
        report.hooks,
      ),
      terminalTool: EMIT_CARD_REPLY_TOOL,
      maxTurns: MAX_TURNS,
      timeLimitMs: CHAT_TIME_LIMIT_MS[engine.provider],
      // Refuses every tool it is asked about, whatever the input. There is no way to ask the
      // engineer from a card's chat.
      gate: async (tool) => ({
        behavior: 'deny',
        message: `Tool ${tool} is not permitted in card chat.`,
      }),
      telemetry,
    });
  } catch (error) {
    console.error(`[cardChat] ${engine.provider} query threw: ${logText(errorText(error), 300)}`);
    // The other providers' failures are reported with a general code.
    const code = failureCode(error, engine.provider === 'anthropic' ? REPORTED_CLASSES : []);
    return fail(code, { errorClass: failureClassOf(error) });
  }

  // If the model replied more than once, the last usable reply counts. With none, this is
  // `undefined` and the run fails although it finished.
  const reply = replies.at(-1);
  if (!reply) return fail('EMIT_MISSING', {}, run);
  await report.end({ reply, run });
  // Splits off the bubble text after the report has received the whole reply. A detail is returned
  // without it. In a thread `normalizeReply` has already refused a reply without text, so the
  // default merely satisfies the type.
  const { content = '', ...detail } = reply;
  return mode === 'thread'
    ? { ok: true, mode, message: { content, ...detail } }
    : { ok: true, mode, detail };
}
