/*
 * Runs the whole Gemini tool loop for one turn and reads the timeout, budget and key from the
 * request that arrives. This covers the path from the environment and the pushed settings to the
 * wire, which tests of the single functions can't show.
 */
import { afterAll, afterEach, expect, test, vi } from 'vitest';

import { geminiAnswer } from '../../../../standins/models/gemini.ts';
import { startScriptedServer } from '../../../../standins/models/scriptedServer.ts';
import { setTunablesOverlay } from '../../../data/config/tunables.ts';
import type { ModelRole } from '../../../models/roleModels.ts';
import { runGoogleToolLoop } from './toolLoop.ts';

const server = await startScriptedServer({ usually: () => geminiAnswer({ text: 'ok' }) });
// The loop makes its own client, so the address can only reach it through the environment.
vi.stubEnv('GOOGLE_GEMINI_BASE_URL', server.url);
afterEach(() => {
  server.reset();
  setTunablesOverlay(undefined);
});
afterAll(() => server.close());

/**
 * Only one role has pushed values; the chat rows therefore show the defaults of 60 s and no
 * thinking.
 */
const PUSHED = { surfacingGather: { timeoutMs: 120_000, thinkingBudget: 512 } };

// An unreadable timeout such as 'soon' gives 60 s and not the pushed 120 s. The largest delay of a
// timer is 2147483647 ms, which is 2147484 when rounded up to seconds.
test.each<[ModelRole, string, string, number, object | undefined]>([
  ['surfacingGather', '', '', 120, { thinkingBudget: 512 }],
  ['surfacingGather', '30000', '0', 30, { thinkingBudget: 0 }],
  ['surfacingGather', 'soon', 'default', 60, undefined],
  ['cardChat', '', '', 60, { thinkingBudget: 0 }],
  // More than a timer can hold: it would fire immediately.
  ['cardChat', '9999999999', '', 2_147_484, { thinkingBudget: 0 }],
])(
  '%s with a timeout of %j and a budget of %j in the environment',
  async (role, timeout, budget, timeoutSeconds, thinkingConfig) => {
    setTunablesOverlay(PUSHED);
    vi.stubEnv('KELVO_GOOGLE_CALL_TIMEOUT_MS', timeout);
    vi.stubEnv('KELVO_GATHER_THINKING_BUDGET', budget);
    vi.stubEnv('KELVO_GATHER_HARD_TIMEOUT_MS', '9999999999');
    vi.stubEnv('GOOGLE_GENERATIVE_AI_API_KEY', 'key-of-the-environment');
    await runGoogleToolLoop({
      systemPrompt: '',
      userPrompt: 'hi',
      tools: [],
      model: 'gemini-3-flash-preview',
      maxTurns: 1,
      gate: (_name, updatedInput) => Promise.resolve({ behavior: 'allow', updatedInput }),
      role,
    });
    const [request] = server.requests;
    expect(request?.headers['x-goog-api-key']).toBe('key-of-the-environment');
    expect(request?.headers['x-server-timeout']).toBe(String(timeoutSeconds));
    // With 'default' the field must be missing altogether, which leaves the thinking to the model.
    expect(request?.json.generationConfig?.thinkingConfig).toEqual(thinkingConfig);
    expect(Object.keys(request?.json as object)).not.toContain('systemInstruction');
  },
);
