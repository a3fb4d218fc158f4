/*
 * Exercises the OpenAI transcription service over HTTP against a scripted server, checking both
 * the result and the request that produced it. A test queues a reply with server.script, calls
 * transcribeWindow through a client pointed at that server and then looks at server.requests. The
 * server is shared by the tests and reset after each one; the request counts and
 * server.requests[0] depend on that.
 */
import { afterAll, afterEach, expect, test } from 'vitest';

import { openaiFailures, openaiTranscript } from '../../../../standins/models/openai.ts';
import { startScriptedServer } from '../../../../standins/models/scriptedServer.ts';
import { createOpenAIClient } from '../../../core/providers/openai/client.ts';
import { failureClassOf } from '../../../shared/llmErrors.ts';
import { recordingOf } from '../audio/testAudio.ts';
import { createOpenAIAsrService, type OpenAIAsrOptions } from './openaiAsrService.ts';

const server = await startScriptedServer();
afterAll(() => server.close());
afterEach(() => server.reset());

/**
 * The empty env keeps a KELVO_OPENAI_ASR_MODEL set on the machine from changing the model under
 * test. The options are spread last, so a test can override any of these defaults.
 */
const serviceWith = (options: OpenAIAsrOptions = {}) =>
  createOpenAIAsrService({
    openaiApiKey: 'key-of-the-test',
    env: {},
    // Only the base URL is added. The key, the timeout and fetch still come from the service's own
    // code, so the tests cover them too.
    createClient: (client) => createOpenAIClient({ ...client, baseURL: `${server.url}/v1` }),
    ...options,
  });

// Three seconds of the far end, then three seconds of the engineer.
const audioWavBase64 = recordingOf([30, 3000, 100], [30, 0, 2000]);
/**
 * The recording lasts six seconds, which is the 0.1 minute in the expected costs. The names and
 * terms must not reach the vendor: the exact comparison of the form fields in the first test would
 * fail if they did.
 */
const window = {
  audioWavBase64,
  windowStartMs: 1_000_000,
  names: ['Dora Quill'],
  terms: ['Kelvo'],
};

test('voices become lines, and the audio shows which are the engineer’s', async () => {
  server.script(
    openaiTranscript([
      { speaker: 'A', text: ' Shall we ship it? ', start: 0.0125, end: 2.9 },
      { speaker: '', text: 'Yes.', start: 3.1, end: 4 },
      { speaker: 'B', text: '  ', start: 4, end: 5 },
    ]),
  );
  const result = await serviceWith().transcribeWindow(window);
  // The start of 0.0125 s is 12.5 ms, rounded to 13 and added to the window's start. The voice
  // without a label becomes 'Speaker', and it is the engineer's because 3.1 s to 4 s lies in the
  // second half of the recording. The segment that holds only spaces is dropped.
  expect(result).toEqual({
    utterances: [
      { speaker: 'A', text: 'Shall we ship it?', isZarn: false, tsMs: 1_000_013 },
      { speaker: 'Speaker', text: 'Yes.', isZarn: true, tsMs: 1_003_100 },
    ],
    estimatedCostUsd: 0.1 * 0.006,
  });
  const [request] = server.requests;
  // The content type carries the multipart boundary, without which formData could not split the
  // body.
  const form = await new Response(Uint8Array.from(request?.body ?? []), {
    headers: { 'content-type': String(request?.headers['content-type']) },
  }).formData();
  const { file, ...fields } = Object.fromEntries(form);
  expect(fields).toEqual({
    model: 'gpt-4o-transcribe-diarize',
    response_format: 'diarized_json',
    chunking_strategy: 'auto',
  });
  expect(file).toMatchObject({ name: 'window.wav' });
  const sent = Buffer.from(await (file as File).arrayBuffer());
  expect(sent.equals(Buffer.from(audioWavBase64, 'base64'))).toBe(true);
});

test('a model that doesn’t separate voices returns one line for the whole window', async () => {
  const usage = { input_tokens: 90, output_tokens: 5, input_token_details: { audio_tokens: 80 } };
  server.script({ status: 200, body: { text: ' All of it. ', usage } });
  const model = 'gpt-4o-mini-transcribe';
  const result = await serviceWith({ model }).transcribeWindow(window);
  // The single text has no times, so it starts at 0 and covers an empty span. With nothing to
  // measure, it isn't attributed to the engineer.
  expect(result).toEqual({
    utterances: [{ speaker: 'Speaker', text: 'All of it.', isZarn: false, tsMs: 1_000_000 }],
    estimatedCostUsd: 0.1 * 0.003,
    usage: { inputTokens: 90, outputTokens: 5, audioInputTokens: 80 },
  });
  // Latin-1 maps each byte to one character, so a body with binary audio in it can be searched as
  // text.
  const sent = server.requests[0]?.body.toString('latin1');
  expect(sent).toMatch(/name="response_format"\s+json\s/);
  expect(sent).not.toContain('chunking_strategy');
});

test('audio in an unknown format is still transcribed, and without audio no call is made', async () => {
  server.script(openaiTranscript([{ speaker: 'A', text: 'Hello.', start: 0, end: 1 }]));
  const service = serviceWith();
  const other = await service.transcribeWindow({ ...window, audioWavBase64: 'T2dnUw==' });
  // Audio that can't be decoded has no known length, hence the cost of 0, and no channels to
  // compare, hence isZarn false.
  expect(other).toMatchObject({ utterances: [{ isZarn: false }], estimatedCostUsd: 0 });
  const empty = await service.transcribeWindow({ ...window, audioWavBase64: '' });
  expect(empty).toEqual({ utterances: [], estimatedCostUsd: 0 });
  expect(server.requests).toHaveLength(1);
});

test.each([
  ['AUTH', openaiFailures.invalidKey()],
  ['REFUSED', openaiFailures.unreadableFile()],
])('the window fails once, with the class %s', async (errorClass, reply) => {
  server.script(reply);
  const failure: unknown = await serviceWith()
    .transcribeWindow(window)
    .catch((error: unknown) => error);
  expect(failureClassOf(failure)).toBe(errorClass);
  expect(String(failure)).not.toContain('key-of-the-test');
  // Neither kind of failure may be retried with the same window.
  expect(server.requests).toHaveLength(1);
});

test.each([{}, { error: { message: 'Busy' } }, { segments: null }])(
  'an answer without a transcript doesn’t count as silence: %j',
  async (body) => {
    server.script({ status: 200, body });
    await expect(serviceWith().transcribeWindow(window)).rejects.toThrow('no transcript');
    // An empty text is a valid transcript of silence, unlike the bodies above, which have neither
    // a list of segments nor a text.
    server.script({ status: 200, body: { text: '' } });
    expect(await serviceWith().transcribeWindow(window)).toMatchObject({ utterances: [] });
  },
);
