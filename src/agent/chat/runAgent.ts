import { resolveSystemPrompt } from '../../config/builtInBundle.ts';
import { errorText } from '../../shared/errors.ts';
import { classifyLlmError } from '../../shared/llmErrors.ts';
import type { HubContext } from '../hub/hubContext.ts';
import { connectorsOf, meetingsOf } from '../hub/runSources.ts';
import { handoffWriter } from '../meetings/handoffWriter.ts';
import type { AgentChunk } from '../providers/contracts.ts';
import type { ProviderId } from '../providers/providerIds.ts';
import { makeBelt } from '../run/belt.ts';
import { lacksKey, resolveEngine } from '../run/engine.ts';
import { AgentSdkMissing } from '../run/failureCode.ts';
import { runTools } from '../run/runTools.ts';
import { newRunId } from '../telemetry/runId.ts';
import { KELVO_TOOLS, offeredToolNames } from '../tools/registry.ts';
import { createChatGate, type RequestPermission } from './chatGate.ts';
import { CHAT_TOOL_GROUPS } from './chatTools.ts';

const MAX_TURNS = 12;

/** The local server needs no key. */
const KEY_LABELS: Readonly<Record<Exclude<ProviderId, 'local'>, string>> = {
  anthropic: 'Anthropic',
  openai: 'OpenAI',
  google: 'Google',
};

/** One question of the engineer's, with the conversation before it. */
export interface ChatTurn {
  readonly prompt: string;
  /** Whose meetings it may speak of. */
  readonly userId: string | undefined;
  readonly requestPermission: RequestPermission;
  readonly onChunk: (chunk: AgentChunk) => void;
}

/** Gives the answer. What it fails with is told as a chunk too, and is fit to be shown. */
export async function runAgent(hub: HubContext, turn: ChatTurn): Promise<string> {
  const { keyStore, statusStore, telemetry } = hub;
  const { prompt, userId, requestPermission, onChunk } = turn;
  const engine = resolveEngine('chat', hub);
  const { provider } = engine;
  if (lacksKey(engine)) {
    const text = `No ${KEY_LABELS[engine.provider]} API key available (BYOK). Connect your key in settings.`;
    onChunk({ kind: 'error', text });
    throw new Error(text);
  }

  const runId = newRunId();
  const belt = makeBelt(KELVO_TOOLS, offeredToolNames(CHAT_TOOL_GROUPS, keyStore), {
    calendar: hub.calendar,
    repoServices: hub.repoServices,
    compactRepoMap: hub.warmed.read(userId).repoMap || undefined,
    meetings: await meetingsOf(hub, userId),
    connectors: connectorsOf(hub),
    handoffsDir: hub.handoffsDir,
    handoffWriter,
  });
  try {
    const { text, hitTurnLimit } = await runTools({
      engine,
      role: 'chat',
      runId,
      systemPrompt: resolveSystemPrompt(hub.getBundle(), 'chat'),
      userPrompt: prompt,
      belt,
      webSearch: true,
      maxTurns: MAX_TURNS,
      gate: createChatGate({ runId, requestPermission, telemetry }),
      telemetry,
      onChunk,
    });
    statusStore.clear(provider);
    if (hitTurnLimit) {
      throw new Error(`No answer after ${MAX_TURNS} steps. Ask for less at once.`);
    }
    return text;
  } catch (error) {
    statusStore.record(provider, classifyLlmError(error));
    onChunk({ kind: 'error', text: failedText(error) });
    throw error;
  }
}

function failedText(error: unknown): string {
  const what =
    error instanceof AgentSdkMissing
      ? "Anthropic's agent SDK could not be loaded; this build probably lacks its program"
      : 'Agent loop failed';
  return `${what}: ${errorText(error)}`;
}
