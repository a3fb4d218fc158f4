import type { ToolLoopRequest, ToolLoopResult } from '../contracts.ts';
import type { ResponsesToolLoopClient } from '../openai/conversation.ts';
import { runOpenAIToolLoop } from '../openai/toolLoop.ts';
import { createLocalClient } from './client.ts';

/** Runs a model with tools on the local model server. Needs no key. */
export async function runLocalToolLoop(
  request: ToolLoopRequest,
  client?: ResponsesToolLoopClient,
): Promise<ToolLoopResult> {
  const local = { ...request, providerLabel: 'local' as const };
  return await runOpenAIToolLoop(local, client ?? (await createLocalClient()));
}
