import type { SecureKeyStore } from '../../data/secureStore/keyStore.ts';
import { type Env, envText } from '../../shared/env.ts';

/** Where live transcription takes its keys from, asked anew for each window. Empty without one. */
export interface AsrKeys {
  google(): string;
  openai(): string;
}

/**
 * Gemini transcribes whatever provider the agent's runs have, so its key is looked for in one place
 * more than theirs: `GOOGLE_API_KEY` serves live transcription alone.
 */
export function createAsrKeys(
  keyStore: Pick<SecureKeyStore, 'get'> | undefined,
  env: Env = process.env,
): AsrKeys {
  return {
    google: () =>
      keyStore?.get('google') ||
      envText(env, 'GOOGLE_GENERATIVE_AI_API_KEY') ||
      envText(env, 'GOOGLE_API_KEY') ||
      '',
    openai: () => keyStore?.get('openai') || envText(env, 'OPENAI_API_KEY') || '',
  };
}
