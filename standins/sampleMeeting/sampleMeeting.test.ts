import { afterAll, expect, test } from 'vitest';
import * as z from 'zod';

import { readWav } from '../../src/agent/asr/audio/wav.ts';
import { CALLOUT_PROBE_JSON_SCHEMA, probeCallout } from '../../src/agent/asr/calloutProbe.ts';
import { FUSED_PERCEPTION_JSON_SCHEMA } from '../../src/agent/asr/perception/fusedSchema.ts';
import { createFusedGeminiAsrService } from '../../src/agent/asr/services/geminiAsrService.ts';
import { createGeminiGenerateFromClient } from '../../src/agent/asr/services/geminiGenerate.ts';
import { createOpenAIAsrService } from '../../src/agent/asr/services/openaiAsrService.ts';
import {
  ASR_TRANSCRIPT_JSON_SCHEMA,
  transcribeWindow,
} from '../../src/agent/asr/services/plainTranscription.ts';
import type { AsrUtterance, GeminiGenerateRequest } from '../../src/agent/asr/types.ts';
import { createGoogleClient } from '../../src/core/providers/google/client.ts';
import { createOpenAIClient } from '../../src/core/providers/openai/client.ts';
import { encodeWav } from '../../src/shared/encodeWav.ts';
import { CHANNELS, SAMPLE_RATE } from '../../web/page/capture/format.ts';
import { startModelStandins } from '../models/modelStandins.ts';
import { readRecording } from './recording.ts';
import { sampleMeetingAnswers } from './sampleMeetingAnswers.ts';
import { MEETING_SECONDS, QUESTION, SCRIPT } from './script.ts';

const wav = await readRecording();
const models = await startModelStandins({ prepared: [sampleMeetingAnswers(wav)] });
afterAll(() => models.close());

const client = createGoogleClient({ apiKey: 'key-of-the-test', baseUrl: models.google.url });
const generate = createGeminiGenerateFromClient(client, 'm');
/**
 * If the recording couldn't be read, sampleMeetingAnswers has already thrown above, so the tests
 * don't run on an empty array.
 */
const samples = readWav(wav)?.samples ?? new Int16Array();

function window(part: Int16Array): string {
  const pcm = { samples: part, sampleRate: SAMPLE_RATE, channels: CHANNELS };
  return encodeWav(pcm).toString('base64');
}

/** A window of the meeting as sent by the page, whose decoder may be off by one. */
function cut(from: number, to: number): string {
  // Rounds to a whole frame before multiplying by the channels. Otherwise a cut could begin in the
  // middle of a frame and swap the far end with the engineer.
  const [first, end] = [from, to].map((second) => Math.round(second * SAMPLE_RATE) * CHANNELS);
  // Adds -1, 0 and 1 in turn. That is far less than half of SAMPLE_STEP, so the original sample is
  // still the nearest multiple.
  return window(samples.slice(first, end).map((sample, index) => sample + (index % 3) - 1));
}

/** Plays the whole meeting in windows that end at these seconds. */
async function play(ends: readonly number[]) {
  const service = createFusedGeminiAsrService({ client, env: {} });
  // The windows are sent at the same time, but Promise.all returns them in the order of the
  // meeting. Ends of 30 and 60 give 0 to 30, 30 to 60 and 60 to 64.8 s, without a gap or an
  // overlap.
  return await Promise.all(
    [...ends, MEETING_SECONDS].map((end, index) => {
      const from = ends[index - 1] ?? 0;
      return service.transcribeWindow({
        audioWavBase64: cut(from, end),
        windowStartMs: from * 1000,
        selfName: 'Mira Solberg',
      });
    }),
  );
}

/** Returns what each person said without interruption, however it was split into windows. */
function turns(lines: readonly Pick<AsrUtterance, 'speaker' | 'isZarn' | 'text'>[]): string[] {
  const said: string[] = [];
  let last = '';
  for (const { speaker, isZarn, text } of lines) {
    const who = `${isZarn ? 'engineer' : 'far end'} ${speaker}:`;
    // A line cut at 30 s arrives as two utterances of one speaker. The second is joined to the
    // first with a space, which restores the text of the script.
    if (who === last) said.push(`${said.pop()} ${text}`);
    else said.push(`${who} ${text}`);
    last = who;
  }
  return said;
}

// The extra brackets pass each list as one argument. Many of the cuts fall inside a line: 30 s is
// within one that lasts from 28.1 to 31.4 s, and 38.95 s is just after the question.
test.each([
  [[30, 60]],
  [[29.87, 38.95, 40.1]],
  [[7.5, 15, 22.5, 30, 37.5, 45, 52.5, 60]],
  [Array.from({ length: 12 }, (_, index) => 5.0313 * (index + 1))],
])('cut into windows at %s s, the meeting still reads as it was spoken', async (ends) => {
  const windows = await play(ends);
  const script = SCRIPT.map((line) => ({ ...line, isZarn: line.channel === 1 }));
  expect(turns(windows.flatMap(({ utterances }) => utterances))).toEqual(turns(script));
  const noticed = windows.flatMap(({ detect }) => (detect?.detected ? [detect] : []));
  expect(noticed.map(({ directedQuestion }) => directedQuestion)).toEqual([undefined, QUESTION]);
});

test.each([
  ['fused', FUSED_PERCEPTION_JSON_SCHEMA],
  ['plain', ASR_TRANSCRIPT_JSON_SCHEMA],
  ['callout', CALLOUT_PROBE_JSON_SCHEMA],
])(
  'a %s answer matches the schema',
  async (_name, jsonSchema: GeminiGenerateRequest['jsonSchema']) => {
    // Contains the topic, the question and its answer in full, so the fields have real content to
    // check.
    const data = cut(20, 50);
    const answer = await generate({
      parts: [{ inlineData: { mimeType: 'audio/wav', data } }],
      jsonSchema,
    });
    const schema = z.fromJSONSchema(jsonSchema.schema as Parameters<typeof z.fromJSONSchema>[0]);
    // A missing answer fails as well, because JSON.parse throws on an empty string.
    expect(schema.safeParse(JSON.parse(answer ?? '')).error).toBeUndefined();
  },
);

test('every other service understands the meeting too', async () => {
  // The line begins at 13.4 s, 100 ms into the window, and the next speaker starts only after its
  // end.
  const plain = await transcribeWindow(
    { audioWavBase64: cut(13.3, 15.5), windowStartMs: 0 },
    { generate },
  );
  expect(plain.utterances).toEqual([
    { speaker: 'Henrik Dahl', text: 'Was any customer charged twice?', isZarn: false, tsMs: 100 },
  ]);
  const service = createOpenAIAsrService({
    openaiApiKey: 'key-of-the-test',
    createClient: (options) =>
      createOpenAIClient({ ...options, baseURL: `${models.openai.url}/v1` }),
    env: {},
  });
  const unnamed = await service.transcribeWindow({
    audioWavBase64: cut(47, 57),
    windowStartMs: 0,
  });
  expect(unnamed.utterances.map(({ speaker, isZarn }) => [speaker, isZarn])).toEqual([
    ['A', false],
    ['B', true],
    ['C', false],
  ]);
  const listen = (from: number, to: number) =>
    probeCallout({ audioWavBase64: cut(from, to) }, generate);
  expect(await listen(30, 40)).toEqual({ calledOut: true, question: QUESTION });
  // The window contains the beginning of the question line but not its end, so nobody counts as
  // called out yet.
  expect(await listen(25, 35)).toEqual({ calledOut: false });
});

test('Tomas hears Mira at the far end, and a question to her isn’t one to him', async () => {
  const mixed = samples.map((sample, index) =>
    index % CHANNELS === 0 ? sample + (samples[index + 1] ?? 0) : 0,
  );
  const service = createFusedGeminiAsrService({ client, env: {} });
  const { utterances, detect } = await service.transcribeWindow({
    audioWavBase64: window(mixed.slice(31 * SAMPLE_RATE * CHANNELS, 47 * SAMPLE_RATE * CHANNELS)),
    windowStartMs: 0,
    selfName: 'Tomas Okoro',
  });
  // The first speaker is heard only with the end of a line that began before the window.
  expect(turns(utterances)).toEqual([
    expect.stringMatching(/^far end Callum Reid:/),
    expect.stringMatching(/^far end Henrik Dahl: Mira,/),
    expect.stringMatching(/^far end Mira Solberg: Yes, I think so/),
  ]);
  expect(detect).toMatchObject({ detected: true, affectsUser: false });
  expect(detect?.directedQuestion).toBeUndefined();
});

test('other speech is returned empty', async () => {
  const service = createFusedGeminiAsrService({ client, env: {} });
  const heard = await service.transcribeWindow({
    audioWavBase64: window(samples.slice(0, 10 * SAMPLE_RATE).toReversed()),
    windowStartMs: 0,
  });
  expect(heard).toMatchObject({ utterances: [], detect: { detected: false } });
});
