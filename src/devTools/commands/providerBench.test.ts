import { appendFileSync, readFileSync } from 'node:fs';
import { join } from 'node:path';

import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';

import { type ModelStandins, startModelStandins } from '../../../standins/models/modelStandins.ts';
import { openaiAnswer, openaiFailures } from '../../../standins/models/openai.ts';
import { cardAnswers } from '../../../standins/sampleMeeting/cardAnswers.ts';
import { readRecording } from '../../../standins/sampleMeeting/recording.ts';
import { writeSampleDump } from '../../../standins/sampleMeeting/sampleDump.ts';
import { sampleMeetingAnswers } from '../../../standins/sampleMeeting/sampleMeetingAnswers.ts';
import { newTestFolder } from '../../shared/testFolder.ts';
import type { ProviderBenchReport } from '../providerBench/benchSummary.ts';
import { runTool } from '../toolkit/testTool.ts';

let recording: Buffer;
let models: ModelStandins;
let root: string;
beforeAll(async () => {
  recording = await readRecording();
  models = await startModelStandins({ prepared: [sampleMeetingAnswers(recording), cardAnswers] });
});
afterAll(() => models.close());
beforeEach(async () => {
  // Clears the requests and scripted replies of the test before; the tests examine and script only
  // this provider.
  models.openai.reset();
  root = newTestFolder();
  await writeSampleDump(join(root, 'meeting.jsonl'), recording);
});

const run = (args: string) =>
  runTool(
    'runProviderBench',
    `${args} --dumps ${root} --out ${join(root, 'out')}`,
    {
      OPENAI_API_KEY: 'key-of-the-test',
      OPENAI_BASE_URL: `${models.openai.url}/v1`,
      GOOGLE_API_KEY: 'key-of-the-test',
      GOOGLE_GEMINI_BASE_URL: models.google.url,
    },
    root,
  );
const readOut = (name: string) => readFileSync(join(root, 'out', name), 'utf8');

test('a recorded meeting is priced and judged with another provider, stage by stage', async () => {
  const done = await run('--models gpt-5.4-mini --efforts default,high');
  expect(done).toMatchObject({ code: 0, stderr: '' });
  const { corpus, detect, gather, asr } = JSON.parse(readOut('report.json')) as ProviderBenchReport;
  // Each window was written twice: before and after the names were known.
  expect(corpus).toEqual({ dumps: 1, windows: 4, fired: 1 });
  // Default effort appears as undefined: the report names an effort only if one was chosen.
  expect(detect.map(({ reasoningEffort, score }) => [reasoningEffort, score?.f1])).toEqual([
    [undefined, 1],
    ['high', 1],
  ]);
  // Only the OpenAI model was requested, once for each effort. The Google row is the other
  // provider it is compared with.
  expect(gather.map(({ provider, emitted }) => [provider, emitted])).toEqual([
    ['openai', 1],
    ['openai', 1],
    ['google', 1],
  ]);
  // With a precision of 0, closeTo accepts a difference of less than half a second.
  expect(asr[0]).toMatchObject({ errored: 0, totalAudioSec: expect.closeTo(64.8, 0) });
  expect(asr[0]?.meanOverlap).toBeGreaterThan(0.7);
  const asked = models.openai.requests.map(({ json }) => json);
  expect(asked).toContainEqual(expect.objectContaining({ max_output_tokens: 600 }));
  // Thinking uses up the same allowance.
  const thinking = { reasoning: { effort: 'high' }, max_output_tokens: 25_600 };
  // At high effort the allowance is 25,000 tokens above the 600 of the default effort.
  expect(asked).toContainEqual(expect.objectContaining(thinking));
  expect(readOut('SUMMARY.md')).toContain('- google/gemini-3.5-flash: **');
  expect(readOut('report.json')).not.toContain('key-of-the-test');
});

test('failed windows are no verdict, and a mistyped option costs nothing', async () => {
  // Each entry has one bad value: a stage, an effort, a limit or a model.
  const mistyped = ['--stage brian', '--efforts hihg', '--detectLimit -1', '--model x'];
  const refusals = await Promise.all(mistyped.map(run));
  expect(refusals.map(({ code }) => code)).toEqual([1, 1, 1, 1]);
  // The options must be checked before the first request, since a request would cost money in real
  // use.
  expect(models.openai.requests).toEqual([]);

  // No model is asked about this window, so it must not make a failing model look like one that
  // answers.
  const silent = { windowStartMs: 1, geminiDetect: { detected: true, topic: 7 } };
  appendFileSync(join(root, 'meeting.jsonl'), `${JSON.stringify(silent)}\n`);
  // Only one refusal is queued, so the other windows get their prepared answers and the run still
  // succeeds.
  models.openai.script(openaiFailures.invalidKey());
  const partly = await run('--stage brain --models gpt-5.4-mini');
  expect(partly).toMatchObject({ code: 0, stdout: expect.stringContaining('1 FAILED') });
  // The request itself succeeds here, but prose isn't a detection result, so the window counts as
  // failed.
  models.openai.script(openaiAnswer({ text: 'I can’t help with that.' }));
  const refused = await run('--stage detect --models gpt-5.4-mini');
  expect(refused.stdout).toContain('1 FAILED (the reply could not be read)');

  // One refusal for each of the four windows that are asked about; the one appended above isn't
  // among them.
  models.openai.script(...Array.from({ length: 4 }, openaiFailures.invalidKey));
  const failed = await run('--stage detect --models gpt-5.4-mini');
  expect(failed).toMatchObject({
    code: 1,
    stderr: expect.stringContaining('nothing was answered'),
  });
  // This is the third run to write a report into this folder. The refused options wrote none, so
  // they didn't use up a number.
  expect(readOut('SUMMARY-3.md')).toContain(
    '| gpt-5.4-mini | default | — | — | — | — (4 failed) | — | — |',
  );
  // The earlier report, which has been paid for, is still there.
  const { detect } = JSON.parse(readOut('report.json')) as ProviderBenchReport;
  // Comes from the first of the three runs. Its failed window stays in the total, which is 4 and
  // not 3, so failures can't improve a score.
  expect(detect[0]).toMatchObject({ asked: 4, errored: 1, score: { total: 4, falseNeg: 1 } });
});
