/*
 * Checks which source wins when a run's provider, model and key are resolved, and where the agent
 * SDK's program is looked for. The stored keys, the chosen provider and the environment are passed
 * in, so the machine's own settings don't affect the engine rows.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';

import { expect, test } from 'vitest';

import type { ProviderId } from '../../models/providerIds.ts';
import { MODEL_REGISTRY } from '../../models/roleModels.ts';
import { unpackedPath } from '../../shared/unpackedPath.ts';
import { resolveAgentCliPath } from './agentCliPath.ts';
import { resolveEngine } from './engine.ts';

const stored: Record<string, string> = { google: 'stored-google', claude: '' };
const env = { ANTHROPIC_API_KEY: 'shell-anthropic', OPENAI_API_KEY: 'shell-openai' };

// In the third row the environment overrides both the chosen provider and the model, and the key
// follows the resulting provider, not the chosen one.
test.each<[ProviderId | null, Record<string, string>, string, string]>([
  [null, {}, MODEL_REGISTRY.chat.google, 'stored-google'],
  ['anthropic', {}, 'claude-pushed', 'shell-anthropic'],
  [
    'google',
    { KELVO_PROVIDER: 'openai', KELVO_CHAT_MODEL: 'gpt-mine' },
    'gpt-mine',
    'shell-openai',
  ],
  ['local', {}, 'gemma-4-12b', ''],
])('with %s chosen and %j, the run uses %s', (chosen, more, model, apiKey) => {
  const engine = resolveEngine('chat', {
    keyStore: { get: (slot) => stored[slot] ?? null },
    providerSettings: { get: () => chosen },
    getBundleModels: () => ({ chat: { anthropic: 'claude-pushed' } }),
    env: { ...env, ...more },
  });
  expect(engine).toMatchObject({ model, apiKey });
});

test('the agent SDK’s program is found outside a packaged app’s archive', () => {
  expect(existsSync(resolveAgentCliPath({ isPackaged: false }) ?? '')).toBe(true);
  // Only the first `app.asar` in the path is replaced; a later folder of the same name stays.
  expect(unpackedPath(join('x', 'app.asar', 'y', 'app.asar', 'claude'))).toBe(
    join('x', 'app.asar.unpacked', 'y', 'app.asar', 'claude'),
  );
});
