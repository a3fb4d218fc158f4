import type { SecureKeyStore } from '../../data/secureStore/keyStore.ts';
import { type Env, envText } from '../../shared/env.ts';

/**
 * Where live transcription reads its keys, again for each window. An empty string means there is no
 * key.
 */
export interface AsrKeys {
  google(): string;
  openai(): string;
}

/**
 * Gemini transcribes whichever provider the agent runs use, so this looks in one place more than they
 * do: `GOOGLE_API_KEY` is read for live transcription only.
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
