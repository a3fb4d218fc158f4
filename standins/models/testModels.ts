import { afterAll, beforeAll, beforeEach, vi } from 'vitest';

import { PROVIDER_IDS } from '../../src/models/providerIds.ts';
import type { PreparedAnswer } from './answers.ts';
import { type ModelStandins, startModelStandins } from './modelStandins.ts';

/** The vendors' keys in the key store. The stand-ins accept any. */
export const MODEL_KEYS = {
  claude: 'a-claude-key',
  openai: 'an-openai-key',
  google: 'a-google-key',
};

/**
 * Starts the models' stand-ins for the tests in one file, and directs the vendors' clients to them. Call
 * this at the top of the file. Each test starts without earlier requests and scripts.
 */
export async function startTestModels(...prepared: PreparedAnswer[]): Promise<ModelStandins> {
  const models = await startModelStandins({ prepared });
  beforeAll(() => {
    vi.stubEnv('GOOGLE_GEMINI_BASE_URL', models.google.url);
    vi.stubEnv('OPENAI_BASE_URL', `${models.openai.url}/v1`);
    vi.stubEnv('ANTHROPIC_BASE_URL', models.anthropic.url);
    vi.stubEnv('KELVO_LOCAL_BASE_URL', `${models.local.url}/v1`);
  });
  beforeEach(() => PROVIDER_IDS.forEach((provider) => models[provider].reset()));
  afterAll(() => models.close());
  return models;
}
