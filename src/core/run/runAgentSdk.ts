import { setImmediate as messagesRead, setTimeout as wait } from 'node:timers/promises';

import type {
  SDKAssistantMessage,
  SDKMessage,
  SDKPartialAssistantMessage,
  SDKUserMessage,
  SDKUserMessageReplay,
} from '@anthropic-ai/claude-agent-sdk';

import type { ToolLoopUsage } from '../../models/pricing.ts';
import { failureText, WEB_PAGE_INSTEAD } from '../../shared/failureText.ts';
import { MAX_REPLY_BYTES } from '../../shared/http.ts';
import { textField } from '../../shared/input.ts';
import { type ClassedError, withClass } from '../../shared/llmErrors.ts';
import { createAnthropicClient } from '../providers/anthropic/client.ts';
import { createAnthropicAsk } from '../providers/anthropic/complete.ts';
import { anthropicClassOf } from '../providers/anthropic/errors.ts';
import { queryWithModelFallback } from '../providers/anthropic/queryWithModelFallback.ts';
import { MAX_NETWORK_RETRIES, PATIENCE } from '../providers/askUntilAnswered.ts';
import type { ToolLoopRequest, ToolLoopResult } from '../providers/contracts.ts';
import { maskPassages } from '../providers/maskPassages.ts';
import { makeModelFallbackLogger } from '../providers/modelFallback.ts';
import { AnswerInterrupted, NoAnswer } from '../providers/noAnswer.ts';
import type { ModelTurn } from '../providers/toolLoop/conversation.ts';
import {
  isForLater,
  noteAnswer,
  noteRateLimit,
  patienceOf,
} from '../providers/toolLoop/laterRuns.ts';
import { type LiveRun, reportRun } from '../providers/toolLoop/reportRun.ts';
import {
  type RunDeadline,
  runTimeoutMs,
  startRunDeadline,
} from '../providers/toolLoop/runDeadline.ts';
import { createToolCaller } from '../providers/toolLoop/toolCaller.ts';
import { type SdkBits, toMcpServer } from '../tools/toMcpServer.ts';
import { shortToolName, TOOL_NAME_PREFIX } from '../tools/toolTypes.ts';
import { type AgentProcess, prepareAgentProcess } from './agentProcess.ts';
import { takeChildSlot } from './childSlots.ts';
import { AgentSdkMissing, failureCode, REPORTED_CLASSES } from './failureCode.ts';

/** The agent SDK's program. Without a path, the SDK uses the one that it was installed with. */
interface AgentSdkHost {
  readonly apiKey: string;
  readonly cliPath?: string | undefined;
}

/**
 * Runs a model from Anthropic with tools. The agent SDK drives it in a child process, which gets the
 * run's tools and its prompt, but nothing else from this machine.
 */
export function runAgentSdk(request: ToolLoopRequest, host: AgentSdkHost): Promise<ToolLoopResult> {
  const deadline = startRunDeadline(runTimeoutMs(request.hardTimeoutMs));
  const drive = async (run: LiveRun<ModelTurn>): Promise<void> => {
    const sdk = await loadAgentSdk();
    await run.turn();
    const releaseSlot = await deadline.excluding(() => takeChildSlot(isForLater(request)));
    try {
      const child = await prepareAgentProcess(host.apiKey);
      const end = (): void => void child.end();
      deadline.signal.addEventListener('abort', end, { once: true });
      try {
        // The time may already be up, and nothing would stop a child that starts after that.
        deadline.signal.throwIfAborted();
        await converse(sdk, child, request, { ...host, deadline }, run);
      } finally {
        await child.end();
      }
    } finally {
      releaseSlot();
    }
  };
  const errorCodeOf = (failure: Error): string => failureCode(failure, REPORTED_CLASSES);
  return reportRun(request, { provider: 'anthropic', deadline, errorCodeOf }, drive);
}

async function loadAgentSdk(): Promise<SdkBits> {
  try {
    return await import('@anthropic-ai/claude-agent-sdk');
  } catch (failure) {
    throw new AgentSdkMissing(failureText(failure));
  }
}

/** The SDK's package for this platform is missing, or its path is wrong. */
const PROGRAM_MISSING = /native (?:cli )?binary .{0,1000}not found/i;

async function converse(
  sdk: SdkBits,
  child: AgentProcess,
  request: ToolLoopRequest,
  { apiKey, cliPath, deadline }: AgentSdkHost & { readonly deadline: RunDeadline },
  run: LiveRun<ModelTurn>,
): Promise<void> {
  const { state } = run;
  const { runId, telemetry } = request;
  const reportFallback = makeModelFallbackLogger({ provider: 'anthropic', runId, telemetry });
  // The model never sees the results of the last turn's calls.
  const callTool = createToolCaller(request, run, request.maxTurns - 1);
  const execCall: typeof callTool = async (call) => {
    // The message that contains the call came first, so its turn must have been counted by now.
    await messagesRead();
    return await callTool(call);
  };
  const query = (model: string): AsyncIterable<SDKMessage> =>
    sdk.query({
      prompt: promptOf(request),
      options: {
        model,
        systemPrompt: request.systemPrompt,
        maxTurns: request.maxTurns,
        mcpServers: toMcpServer(request.tools, sdk, execCall),
        allowedTools: request.tools.map(({ name }) => `${TOOL_NAME_PREFIX}${shortToolName(name)}`),
        // Keeps out its own tools, the user's settings, hooks and notes, and records of the run.
        tools: [],
        settingSources: [],
        strictMcpConfig: true,
        persistSession: false,
        // Without partial messages, the child would collect an endless answer until memory runs out.
        includePartialMessages: true,
        permissionMode: 'default',
        permissionPrompts: 'none',
        // Otherwise "@/path" in a transcript would send that file, and "/word" would run a command.
        verbatimPrompts: true,
        cwd: child.folder,
        // It waits as the other providers' runs do, and respects what the vendor demands.
        env: {
          ...child.env,
          CLAUDE_CODE_MAX_RETRIES: String(PATIENCE[patienceOf(request)].retries),
        },
        spawnClaudeCodeProcess: child.spawn,
        ...(cliPath ? { pathToClaudeCodeExecutable: cliPath } : {}),
      },
    });

  /** The conversation. A refusal may quote any of it. */
  let sent = `${request.systemPrompt} ${request.userPrompt}`;
  async function* start(model = request.model): AsyncGenerator<SDKMessage, void, undefined> {
    /** How often in a row the current request has found no connection. */
    let failures = 0;
    for await (const message of query(model)) {
      if (message.type === 'system' && message.subtype === 'api_retry') {
        if (message.error === 'rate_limit') noteRateLimit('anthropic');
        if (isForLater(request)) void deadline.excluding(() => wait(message.retry_delay_ms));
        if (message.attempt === 1) failures = 0;
        failures = message.error_status === null ? failures + 1 : 0;
        const isOffline = failures > MAX_NETWORK_RETRIES;
        const reason = isOffline
          ? new Error('network error: no connection to the API')
          : message.error_status === 401 && (await findRejection(apiKey, model, sent));
        if (reason) {
          // Otherwise the SDK would send the request again.
          await child.end();
          throw reason;
        }
      }
      yield message;
    }
  }
  const messages = queryWithModelFallback(start, {
    model: request.model,
    fallbackModel: request.fallbackModel,
    onFallback: async (from, to) => {
      state.model = to;
      await reportFallback(from, to);
    },
  });

  /** What the model has said since it last had to read something. */
  let said = '';
  const answered = new Set<string>();
  let answerBytes = 0;
  let failure: Error | undefined;
  try {
    for await (const message of messages) {
      if (message.type === 'stream_event') {
        answerBytes += JSON.stringify(message.event).length;
        if (answerBytes > MAX_REPLY_BYTES) throw new Error('the answer is too long');
        countTokens(message.event, state.usage);
        continue;
      }
      if (message.type === 'assistant') {
        if (!message.error && !answered.has(message.message.id)) {
          answered.add(message.message.id);
          noteAnswer('anthropic');
          request.onTurn?.();
        }
        if (!message.error) {
          said += textOf(message);
          sent += JSON.stringify(message.message.content);
        }
      }
      if (message.type === 'user') {
        if (!isToGoOn(message)) said = '';
        sent += JSON.stringify(message.message.content);
      }
      // The SDK's own count treats the result of each call as a turn.
      state.numTurns = answered.size;
      failure = readMessage(message, run, sent) ?? failure;
    }
    // The SDK returns only the last part of an answer that was interrupted.
    if (state.text && said.endsWith(state.text)) state.text = said;
  } catch (thrown) {
    // After an unsuccessful result, the SDK throws as well.
    if (state.cappedOut) return;
    const text = failureText(thrown);
    throw failure ?? (PROGRAM_MISSING.test(text) ? new AgentSdkMissing(text) : thrown);
  }
  if (failure) throw failure;
}

const CHECK_MS = 10_000;

/**
 * The SDK repeats a request whose key was rejected, and says only after the last time whether that was the
 * vendor or something on the way. A small request of our own says it immediately.
 */
async function findRejection(
  apiKey: string,
  model: string,
  sent: string,
): Promise<Error | undefined> {
  const ask = createAnthropicAsk(await createAnthropicClient(apiKey, CHECK_MS), model);
  const failure = await ask({ prompt: 'Hello', maxTokens: 1 }).then(
    () => undefined,
    (thrown: ClassedError) => thrown,
  );
  const errorClass = failure?.errorClass;
  if (errorClass !== 'AUTH' && errorClass !== 'BLOCKED') return undefined;
  return withClass(new Error(maskPassages(failureText(failure), sent)), errorClass);
}

const textOf = ({ message }: SDKAssistantMessage): string =>
  message.content.map((block) => (block.type === 'text' ? block.text : '')).join('');

/**
 * Returns whether the SDK asks the model to go on with an answer that reached its limit or lost its
 * connection. After a refusal, it asks for another answer.
 */
const isToGoOn = (message: SDKUserMessage | SDKUserMessageReplay): boolean =>
  message.isSynthetic === true && !('refusal_retry' in message);

/** Keeps count for a run that is ended before the SDK reports the sum. */
function countTokens(event: SDKPartialAssistantMessage['event'], sum: ToolLoopUsage): void {
  if (event.type === 'message_delta') sum.outputTokens += event.usage.output_tokens;
  if (event.type !== 'message_start') return;
  const { usage } = event.message;
  sum.inputTokens += usage.input_tokens;
  sum.cacheReadInputTokens = (sum.cacheReadInputTokens ?? 0) + (usage.cache_read_input_tokens ?? 0);
  sum.cacheCreationInputTokens =
    (sum.cacheCreationInputTokens ?? 0) + (usage.cache_creation_input_tokens ?? 0);
}

/**
 * Reports what the model says and does, and records how the run ends. Returns the failure if it fails.
 */
function readMessage(
  message: SDKMessage,
  { state, emitChunk }: LiveRun<ModelTurn>,
  sent: string,
): Error | undefined {
  if (message.type === 'assistant') {
    // The vendor's failures arrive as an answer from the model.
    for (const block of message.error ? [] : message.message.content) {
      if (block.type === 'text' && block.text.trim()) emitChunk('assistant', block.text);
      if (block.type === 'tool_use') emitChunk('tool', `Calling ${shortToolName(block.name)}…`);
    }
  }
  if (message.type !== 'result') return undefined;
  const { usage } = message;
  state.usage = {
    inputTokens: usage.input_tokens,
    outputTokens: usage.output_tokens,
    cacheReadInputTokens: usage.cache_read_input_tokens,
    cacheCreationInputTokens: usage.cache_creation_input_tokens,
  };
  if (message.subtype === 'success' && !message.is_error) {
    state.text = message.result;
    return undefined;
  }
  state.cappedOut = message.subtype === 'error_max_turns';
  if (state.cappedOut) return undefined;
  const words = 'errors' in message ? message.errors.join('\n') : message.result;
  const text = maskPassages(words, sent);
  if (message.stop_reason === 'refusal') return new NoAnswer(text);
  if (TOO_LONG_ANSWER.test(text)) return new AnswerInterrupted('max_tokens');
  // The SDK's program returns only the title of a web page.
  if (text.includes('body is an HTML page')) {
    return withClass(new Error(WEB_PAGE_INSTEAD), 'BLOCKED');
  }
  const status = 'api_error_status' in message ? message.api_error_status : undefined;
  const type = textField(message, 'api_error_type');
  return withClass(new Error(text), status ? anthropicClassOf(status, type, text) : undefined);
}

/** The SDK's program does its own retries, and then suggests setting one of its own variables. */
const TOO_LONG_ANSWER = /exceeded the \d+ output token maximum/;

/** An image needs a different kind of message, and each start of the run needs a new one. */
function promptOf({ userPrompt, frame }: ToolLoopRequest): string | AsyncIterable<SDKUserMessage> {
  return frame ? messageWith(userPrompt, frame) : userPrompt;
}

async function* messageWith(
  text: string,
  { mediaType, base64 }: NonNullable<ToolLoopRequest['frame']>,
): AsyncGenerator<SDKUserMessage, void, undefined> {
  yield {
    type: 'user',
    parent_tool_use_id: null,
    message: {
      role: 'user',
      content: [
        { type: 'text', text },
        {
          type: 'image',
          source: { type: 'base64', media_type: mediaType as 'image/jpeg', data: base64 },
          // Later turns read it from the vendor's cache.
          cache_control: { type: 'ephemeral' },
        },
      ],
    },
  };
}
