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
 * Runs a Gemini model with tools, within limits. If the run's tools themselves ask a person, the caller
 * passes a deadline that it can pause in the meantime.
 */
export async function runGoogleToolLoop(
  request: ToolLoopRequest,
  client: GoogleModelsClient = createGoogleClient({ apiKey: keyOf(request) }),
  deadline: RunDeadline = startGatherDeadline(request.hardTimeoutMs),
): Promise<ToolLoopResult> {
  // Other roles use this loop too, but the pushed limits apply only to the gather.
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
