/*
 * Runs the local completion against a scripted HTTP server, so the assertions cover the JSON that
 * is really sent and the text that comes back. One server serves the whole file and answers `{}`
 * unless a reply is scripted. The address lookup is tested without it.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';

import { llamaAnswer } from '../../../../standins/models/llamaServer.ts';
import {
  type ScriptedServer,
  startScriptedServer,
} from '../../../../standins/models/scriptedServer.ts';
import { resolveLocalBaseUrl } from './client.ts';
import { createLocalComplete } from './complete.ts';

let server: ScriptedServer;
beforeAll(async () => {
  server = await startScriptedServer({ usually: () => llamaAnswer({ text: '{}' }) });
});
afterAll(() => server.close());

test('answers with a schema get enough tokens and a grammar', async () => {
  const complete = createLocalComplete('gemma-4-12b', {
    KELVO_LOCAL_BASE_URL: `${server.url}/v1`,
  });
  const schema = { type: 'object' };
  const jsonSchema = { name: 'verdict', schema };
  expect(await complete({ system: 's', prompt: 'hi', maxTokens: 200, jsonSchema })).toBe('{}');
  // A reply without choices has no content to read, which gives an empty string, not an error.
  server.script({ status: 200, body: { choices: [] } });
  expect(await complete({ prompt: 'hi', maxTokens: 200, temperature: 0 })).toBe('');
  const always = {
    model: 'gemma-4-12b',
    chat_template_kwargs: { enable_thinking: false, reasoning_strength: 'low' },
  };
  // The schema raises the limit of 200 to the floor of 768; without one, 200 is sent as it is. A
  // temperature of 0 must survive, so only a missing one becomes 0.1.
  expect(server.requests.map(({ json }) => json as object)).toEqual([
    {
      ...always,
      messages: [
        { role: 'system', content: 's' },
        { role: 'user', content: 'hi' },
      ],
      max_tokens: 768,
      temperature: 0.1,
      response_format: { type: 'json_schema', json_schema: { name: 'verdict', schema } },
    },
    { ...always, messages: [{ role: 'user', content: 'hi' }], max_tokens: 200, temperature: 0 },
  ]);
});

// With both variables set, KELVO_LOCAL_BASE_URL wins.
test.each([
  [{}, 'http://127.0.0.1:8080/v1'],
  [{ KELVO_LOCAL_BASE_URL: '', OLLAMA_BASE_URL: 'http://b' }, 'http://b'],
  [{ KELVO_LOCAL_BASE_URL: 'http://a', OLLAMA_BASE_URL: 'http://b' }, 'http://a'],
])('finds the server’s address for %j', (env, expected) => {
  expect(resolveLocalBaseUrl(env)).toBe(expected);
});
