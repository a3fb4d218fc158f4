import { type Env, envText } from '../../shared/env.ts';

/** Google's key under either of its names. */
export function googleKey(env: Env = process.env): string | undefined {
  return envText(env, 'GOOGLE_API_KEY') ?? envText(env, 'GOOGLE_GENERATIVE_AI_API_KEY');
}
