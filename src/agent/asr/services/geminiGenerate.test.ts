/*
 * Runs one Gemini call per table row against a fake client that records the request, then checks
 * the timeout in it. Nothing reaches the network.
 */
import type { GenerateContentParameters } from '@google/genai';
import { afterEach, expect, test } from 'vitest';

import { setTunablesOverlay } from '../../../data/config/tunables.ts';
import { createGeminiGenerateFromClient } from './geminiGenerate.ts';

afterEach(() => setTunablesOverlay(undefined));

// An empty setting counts as unset, so the pushed value applies. '45000.7' loses its fraction and
// beats the pushed 90_000, while 'abc' gives 60_000 even though a value was pushed.
test.each([
  [undefined, undefined, 60_000],
  [undefined, 90_000, 90_000],
  ['', 90_000, 90_000],
  ['45000.7', 90_000, 45_000],
  ['abc', 90_000, 60_000],
])(
  'with a timeout of %s and a pushed one of %s, a call may take %s ms',
  async (set, pushed, ms) => {
    const sent: GenerateContentParameters[] = [];
    const models = {
      generateContent: (request: GenerateContentParameters) => {
        sent.push(request);
        return Promise.resolve({ text: '{}' });
      },
    };
    const env = { KELVO_GOOGLE_CALL_TIMEOUT_MS: set };
    // Created before the overlay is set, so a timeout fixed at creation would fail the pushed
    // rows.
    const generate = createGeminiGenerateFromClient({ models }, 'm', undefined, 0, env);
    // A signed configuration may arrive between two windows.
    if (pushed) setTunablesOverlay({ asr: { timeoutMs: pushed } });
    await generate({ system: '', parts: [], jsonSchema: { name: 'x', schema: {} } });
    expect(sent[0]?.config?.httpOptions?.timeout).toBe(ms);
    expect(sent[0]?.config).not.toHaveProperty('systemInstruction');
  },
);
