import type OpenAI from 'openai';

import { type Env, envText } from '../../../shared/env.ts';
import { createOpenAIClient } from '../openai/client.ts';

const DEFAULT_LOCAL_BASE_URL = 'http://127.0.0.1:8080/v1';

/** The server doesn't check keys, but the client requires one. */
const PLACEHOLDER_KEY = 'unused';

/**
 * Passed to the chat template with every local request, whatever the model. Each family of models reads
 * the field that it knows. At their default level, they would spend all their time thinking.
 */
export const LOCAL_LOW_REASONING_KWARGS = {
  enable_thinking: false,
  reasoning_strength: 'low',
} as const;

/** Returns the base URL of the local model server's OpenAI-compatible API. */
export function resolveLocalBaseUrl(env: Env = process.env): string {
  return (
    envText(env, 'KELVO_LOCAL_BASE_URL') ??
    envText(env, 'OLLAMA_BASE_URL') ??
    DEFAULT_LOCAL_BASE_URL
  );
}

export function createLocalClient(env: Env = process.env): Promise<OpenAI> {
  return createOpenAIClient({
    apiKey: envText(env, 'KELVO_LOCAL_API_KEY') ?? PLACEHOLDER_KEY,
    baseURL: resolveLocalBaseUrl(env),
  });
}
