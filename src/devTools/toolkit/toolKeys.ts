import { resolveRunKey } from '../../core/providers/runKeys.ts';
import { type Env, envText } from '../../shared/env.ts';

/** Returns Google's key, which may have either of two names. */
export function googleKey(env: Env = process.env): string | undefined {
  return envText(env, 'GOOGLE_API_KEY') ?? envText(env, 'GOOGLE_GENERATIVE_AI_API_KEY');
}

/** Returns Anthropic's key, found under the same three names as in the program. */
export function anthropicKey(env: Env = process.env): string | undefined {
  return resolveRunKey('anthropic', undefined, env) || undefined;
}
