import type { SDKMessage } from '@anthropic-ai/claude-agent-sdk';

import { withClass } from '../../../shared/llmErrors.ts';
import type { OnModelFallback } from '../modelFallback.ts';
import { isModelNotFoundError } from '../providerErrors.ts';

/**
 * Yields the messages of a run on the agent SDK. If the provider doesn't know the first model, starts
 * again with the fallback model, but never after passing on a message, because tools may have run by
 * then. `runQuery` starts a stream; if it gets no model, the SDK chooses one.
 */
export async function* queryWithModelFallback<Message extends { readonly type: string }>(
  runQuery: (model: string | undefined) => AsyncIterable<Message>,
  options: {
    model?: string | undefined;
    fallbackModel?: string | undefined;
    onFallback?: OnModelFallback | undefined;
  },
): AsyncGenerator<Message, void, undefined> {
  const { model, fallbackModel, onFallback } = options;
  let passedOn = false;
  try {
    for await (const message of failOnUnknownModel(runQuery(model), model)) {
      passedOn = true;
      yield message;
    }
    return;
  } catch (failure) {
    const canFallBack = !passedOn && fallbackModel && fallbackModel !== model;
    if (!canFallBack || !isModelNotFoundError(failure, 'anthropic')) throw failure;
  }
  await onFallback?.(model, fallbackModel);
  yield* failOnUnknownModel(runQuery(fallbackModel), fallbackModel);
}

/** The first of these arrives once the provider has answered or the run has failed. */
const ANSWER_TYPES: ReadonlySet<string> = new Set<SDKMessage['type']>([
  'assistant',
  'stream_event',
  'result',
]);

/**
 * The SDK starts every run with messages about itself, and reports an unknown model as an answer from
 * the assistant. This holds the opening messages back until the answer arrives, and throws if it is
 * such a report.
 */
async function* failOnUnknownModel<Message extends { readonly type: string }>(
  messages: AsyncIterable<Message>,
  model = '(default)',
): AsyncGenerator<Message, void, undefined> {
  let opening: Message[] | undefined = [];
  for await (const message of messages) {
    if (opening) {
      if (!ANSWER_TYPES.has(message.type)) {
        opening.push(message);
        continue;
      }
      if ('error' in message && message.error === 'model_not_found') {
        throw withClass(new Error(`404 not_found unknown model: ${model}`), 'MODEL');
      }
      yield* opening;
      opening = undefined;
    }
    yield message;
  }
  if (opening) yield* opening;
}
