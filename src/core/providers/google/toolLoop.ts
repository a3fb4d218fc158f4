import { roleTunable } from '../../../data/config/tunables.ts';
import { resolveGoogleCallTimeoutMs } from '../../../shared/networkTimeouts.ts';
import type { ToolLoopRequest, ToolLoopResult } from '../contracts.ts';
import { type RunDeadline, runTimeoutMs, startRunDeadline } from '../toolLoop/runDeadline.ts';
import { runToolLoop } from '../toolLoop/runToolLoop.ts';
import { createGoogleClient, type GoogleModelsClient } from './client.ts';
import { createGeminiConversation } from './conversation.ts';
import { GEMINI_EVENTS } from './runEvents.ts';
import { resolveGatherThinkingBudget } from './thinking.ts';

/**
 * One bounded run with tools on a Gemini model. A run whose tools ask a person themselves brings its
 * deadline, to stop it meanwhile.
 */
export async function runGoogleToolLoop(
  request: ToolLoopRequest,
  client: GoogleModelsClient = createGoogleClient({ apiKey: keyOf(request) }),
  deadline: RunDeadline = startGatherDeadline(request.hardTimeoutMs),
): Promise<ToolLoopResult> {
  // Other roles share the loop, but the pushed limits are the gather's alone.
  const isGather = request.role === 'surfacingGather';
  const pushed = (field: 'timeoutMs' | 'thinkingBudget'): number | undefined =>
    isGather ? roleTunable('surfacingGather', field) : undefined;
  const conversation = createGeminiConversation(client, request, {
    timeoutMs: resolveGoogleCallTimeoutMs(process.env, pushed('timeoutMs')),
    thinkingBudget: resolveGatherThinkingBudget(process.env, pushed('thinkingBudget')),
    signal: deadline.signal,
  });
  return runToolLoop(request, {
    provider: 'google',
    conversation,
    deadline,
    ownEvents: GEMINI_EVENTS,
  });
}

export const startGatherDeadline = (hardTimeoutMs: number | undefined): RunDeadline =>
  startRunDeadline(runTimeoutMs(hardTimeoutMs), 'Gather');

function keyOf({ googleApiKey, apiKey }: ToolLoopRequest): string {
  return googleApiKey ?? apiKey ?? process.env['GOOGLE_GENERATIVE_AI_API_KEY'] ?? '';
}
