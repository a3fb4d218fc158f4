import { resolveRunKey } from '../../core/providers/runKeys.ts';
import { type Env, envText } from '../../shared/env.ts';

/** Google's key under either of its names. */
export function googleKey(env: Env = process.env): string | undefined {
  return envText(env, 'GOOGLE_API_KEY') ?? envText(env, 'GOOGLE_GENERATIVE_AI_API_KEY');
}

/** Anthropic's key as the program finds it, which has three names for it. */
export function anthropicKey(env: Env = process.env): string | undefined {
  return resolveRunKey('anthropic', undefined, env) || undefined;
}
