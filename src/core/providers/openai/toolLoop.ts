import { envText } from '../../../shared/env.ts';
import type { ToolLoopRequest, ToolLoopResult } from '../contracts.ts';
import { runTimeoutMs, startRunDeadline } from '../toolLoop/runDeadline.ts';
import { runToolLoop } from '../toolLoop/runToolLoop.ts';
import { createOpenAIClient } from './client.ts';
import { createResponsesConversation, type ResponsesToolLoopClient } from './conversation.ts';

/**
 * Runs a model with tools, within limits, through the Responses API of the vendor or of a local server.
 */
export function runOpenAIToolLoop(
  request: ToolLoopRequest,
  client?: ResponsesToolLoopClient,
): Promise<ToolLoopResult> {
  const { providerLabel: provider = 'openai', hardTimeoutMs } = request;
  // A model on the user's own machine may take minutes for a turn, so each request has a timeout
  // instead.
  const isUnbounded = provider === 'local' && hardTimeoutMs === undefined;
  const deadline = startRunDeadline(isUnbounded ? Infinity : runTimeoutMs(hardTimeoutMs));
  let made: Promise<ResponsesToolLoopClient> | undefined;
  const getClient = () =>
    (made ??= client ? Promise.resolve(client) : createOpenAIClient({ apiKey: keyOf(request) }));
  const conversation = createResponsesConversation(getClient, request, deadline.signal);
  return runToolLoop(request, { provider, conversation, deadline });
}

function keyOf({ openaiApiKey, apiKey }: ToolLoopRequest): string {
  return openaiApiKey ?? apiKey ?? envText(process.env, 'OPENAI_API_KEY') ?? '';
}
