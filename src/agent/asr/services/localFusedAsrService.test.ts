/*
 * Runs the fused local service against a scripted server and checks both directions: the exact
 * request that goes out, and what becomes of the reply. The last test calls
 * createLocalFusedGenerate itself, because the service doesn't offer the adapter's scale as an
 * option. The server is shared and reset after each test, so the request counts belong to one
 * test.
 */
import { afterAll, afterEach, expect, test } from 'vitest';

import { llamaAnswer } from '../../../../standins/models/llamaServer.ts';
import {
  DROP,
  type Reply,
  startScriptedServer,
} from '../../../../standins/models/scriptedServer.ts';
import type { ToolLoopUsage } from '../../../models/pricing.ts';
import { recordingOf } from '../audio/testAudio.ts';
import { createFusedLocalAsrService } from './localFusedAsrService.ts';
import { createLocalFusedGenerate } from './localFusedGenerate.ts';

const server = await startScriptedServer();
afterAll(() => server.close());
afterEach(() => server.reset());

/**
 * Both trailing slashes must go before the path is added. This object replaces process.env, so the
 * model name falls back to its default.
 */
const env = { KELVO_LLAMA_SERVER_URL: `${server.url}//` };
const window = { audioWavBase64: recordingOf([30, 3000, 100]), windowStartMs: 1_000_000 };

test('a window sends the local server the same request as the cloud', async () => {
  // The answer claims isSelf and holds no verdict; the result must still have isZarn false and
  // detected false.
  const utterances = [{ speaker: 'Dora', text: 'Shall we ship it?', isSelf: true, offsetMs: 0 }];
  server.script(
    llamaAnswer({ text: JSON.stringify({ utterances }), usage: { input: 900, output: 40 } }),
  );
  const result = await createFusedLocalAsrService({ env }).transcribeWindow({
    ...window,
    frameJpegBase64: '/9j/',
  });
  expect(result).toMatchObject({
    utterances: [{ speaker: 'Dora', isZarn: false }],
    detect: { detected: false },
    usage: { inputTokens: 900, outputTokens: 40 },
    estimatedCostUsd: 0,
  });
  const [request] = server.requests;
  expect(request?.path).toBe('/v1/chat/completions');
  expect(request?.headers).not.toHaveProperty('authorization');
  // toEqual also fails on additional keys with a value, so this shows that no adapter setting is
  // sent unless asked for. Unlike in the plain transcription request, the audio comes before the
  // frame and the text is last.
  expect(request?.json).toEqual({
    model: 'gemma',
    messages: [
      { role: 'system', content: expect.stringContaining('JOB 1') },
      {
        role: 'user',
        content: [
          { type: 'input_audio', input_audio: { data: window.audioWavBase64, format: 'wav' } },
          { type: 'image_url', image_url: { url: 'data:image/jpeg;base64,/9j/' } },
          { type: 'text', text: expect.stringContaining('Transcribe this audio window') },
        ],
      },
    ],
    temperature: 0,
    max_tokens: 2048,
    chat_template_kwargs: { enable_thinking: false, reasoning_strength: 'low' },
    response_format: {
      type: 'json_schema',
      json_schema: { name: 'fused_perception_result', schema: expect.any(Object) },
    },
  });
});

// Of the 900 characters in the first reply, the message keeps 300. An empty list of choices counts
// as an answer without content, and a dropped connection is reported as a network failure.
test.each<[Reply, RegExp]>([
  [{ status: 500, body: 'x'.repeat(900) }, /^llama-server fused 500: x{300}$/],
  [{ status: 200, body: { choices: [] } }, /^llama-server fused: response had no string message/],
  [DROP, /^llama-server fused: network: /],
])('a failing server fails the window without another request', async (reply, message) => {
  server.script(reply);
  await expect(createFusedLocalAsrService({ env }).transcribeWindow(window)).rejects.toThrow(
    message,
  );
  expect(server.requests).toHaveLength(1);
});

test('an adapter can be turned off, and a failed call still counts', async () => {
  server.script({ status: 200, body: { choices: [], usage: { prompt_tokens: 7 } } });
  const usages: ToolLoopUsage[] = [];
  const onUsage = (usage: ToolLoopUsage) => usages.push(usage);
  // A scale of 0 must still be sent, since only undefined leaves the adapter to the server.
  const generate = createLocalFusedGenerate({ env, loraScale: 0, onUsage });
  const jsonSchema = { name: 'x', schema: {} };
  // A system text of blanks gives no system message. The call fails for lack of choices, but its
  // usage was reported before that, with 0 for the missing output count.
  await expect(generate({ system: '  ', parts: [{ text: 'hi' }], jsonSchema })).rejects.toThrow();
  expect(usages).toEqual([{ inputTokens: 7, outputTokens: 0 }]);
  expect(server.requests[0]?.json).toMatchObject({
    messages: [{ role: 'user' }],
    lora: [{ id: 0, scale: 0 }],
  });
});
