import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';

import { anthropicAnswer } from '../../../standins/models/anthropic.ts';
import { geminiAnswer, readGemini } from '../../../standins/models/gemini.ts';
import { readChatCompletion } from '../../../standins/models/llamaServer.ts';
import { type ModelStandins, startModelStandins } from '../../../standins/models/modelStandins.ts';
import { cardAnswers } from '../../../standins/sampleMeeting/cardAnswers.ts';
import { sampleLiveMeeting } from '../../../standins/sampleMeeting/liveAnswers.ts';
import { LISTENER_VARIABLE } from '../../../standins/sampleMeeting/playInStep.ts';
import { readRecording } from '../../../standins/sampleMeeting/recording.ts';
import { replayAnswers } from '../../../standins/sampleMeeting/replayAnswers.ts';
import { sampleMeetingAnswers } from '../../../standins/sampleMeeting/sampleMeetingAnswers.ts';
import { SCRIPT } from '../../../standins/sampleMeeting/script.ts';
import { corpusPaths } from '../../data/recording/corpusBundle.ts';
import { createCorpusRecorder } from '../../data/recording/corpusRecorder.ts';
import { MODEL_REGISTRY } from '../../models/roleModels.ts';
import { newTestFolder } from '../../shared/testFolder.ts';
import { runTool } from '../toolkit/testTool.ts';
import {
  type FusedReplayReport,
  fusedRunFiles,
  readHeardUtterances,
} from '../windowReplay/fusedRuns.ts';

// Records the sample meeting, and replays it against the stand-in models.

const BUNDLE = 'mtg-sample';
let recording: Buffer;
let models: ModelStandins;
let root: string;
let runs: string;

beforeAll(async () => {
  recording = await readRecording();
  models = await startModelStandins({
    prepared: [sampleMeetingAnswers(recording), cardAnswers, replayAnswers],
    live: sampleLiveMeeting(recording),
  });
});
afterAll(() => models.close());

// The servers outlive a test, so requests and scripts left by the previous one must go before the
// next counts its own.
beforeEach(async () => {
  models.google.reset();
  models.local.reset();
  models.anthropic.reset();
  root = newTestFolder();
  runs = corpusPaths(BUNDLE, root).runsDir;
  // Months count from zero in `Date.UTC`, so 7 is August: the clock stands at 09:00 UTC on 10
  // August 2026. The frame below carries the same instant.
  const recorder = createCorpusRecorder({ root, now: () => Date.UTC(2026, 7, 10, 9) });
  await recorder.start(BUNDLE);
  // `subarray` gives a view on the same memory, not a copy, and every test records from this one
  // buffer. Its first 44 bytes are left out.
  await recorder.pushAudio(recording.subarray(44));
  await recorder.pushFrame('/9j/', Date.UTC(2026, 7, 10, 9));
  await recorder.stop();
});

/**
 * The root folder and the server addresses are read when a tool is started, because the hooks set
 * them only after this function is defined. `env` is spread last, so a test can add variables or
 * replace the ones here.
 */
const run = (tool: string, args: string, env: Record<string, string> = {}) =>
  runTool(
    tool,
    `${args} --root ${root}`,
    {
      GOOGLE_API_KEY: 'key-of-the-test',
      GOOGLE_GEMINI_BASE_URL: models.google.url,
      ANTHROPIC_API_KEY: 'key-of-the-test',
      ANTHROPIC_BASE_URL: models.anthropic.url,
      KELVO_LLAMA_SERVER_URL: models.local.url,
      ...env,
    },
    root,
  );

/**
 * The type parameter is only a cast: nothing checks the JSON against it. `runs` is the folder of
 * the current test, so a report has to be written in the same test that reads it.
 */
const readReport = <Report>(name: string): Report =>
  JSON.parse(readFileSync(join(runs, name), 'utf8')) as Report;

test('a recorded meeting is replayed with the cloud model and with a local one', async () => {
  const cloud = await run('fusedReplay', `--corpus ${BUNDLE} --selfName Mira --seedNames Ana`);
  expect(cloud).toMatchObject({ code: 0, stderr: '' });
  // The report says 1.1 minutes, about 66 seconds. Windows of 20 seconds start at 0, 20, 40 and
  // 60, which makes four; the local run below uses 30 seconds and gets three, at 0, 30 and 60.
  const files = fusedRunFiles(runs, BUNDLE);
  const report = readReport<FusedReplayReport>(`fused-replay-${BUNDLE}.json`);
  expect(report).toMatchObject({
    model: 'gemini-3-flash-preview',
    windows: 4,
    cards: 1,
    cardsAffectsUser: 1,
    durationMin: 1.1,
    latency: { windowMs: 20_000 },
    cardTopics: [{ t: 20, mat: 'high', affectsUser: true }],
  });
  const heard = await readHeardUtterances(files.transcript);
  expect(heard.map(({ text }) => text).join(' ')).toBe(SCRIPT.map(({ text }) => text).join(' '));
  const asked = models.google.requests.map((request) => readGemini(request)?.userTexts.join());
  expect(asked[0]).toContain('others may be present: Ana.');
  // The first two windows contained these people.
  expect(asked[2]).toContain('others may be present: Ana, Callum Reid, Henrik Dahl.');
  // The only card was found in the window that starts at 20 seconds, the second one. The third
  // request, at index 2, must therefore already know its topic, which works only if the windows
  // are asked in order.
  expect(asked[2]).toContain(report.cardTopics[0]?.topic);

  const local = await run(
    'fusedReplay',
    `--corpus ${BUNDLE} --backend local --runTag a/b_1 --windowMs 30000 --fewShotFrom ${BUNDLE},none`,
  );
  // A source of examples that doesn't exist gives a warning and not a failure; the one that does
  // exist still fills the prompt. The tag `a/b_1` becomes `ab1` in the file name, so a slash in it
  // can't lead to another folder.
  expect(local).toMatchObject({ code: 0, stderr: expect.stringContaining('source "none"') });
  expect(readReport(`fused-replay-${BUNDLE}.local.ab1.json`)).toMatchObject({
    model: 'gemma',
    windows: 3,
    totalCostUsd: 0,
  });
  const [first] = models.local.requests;
  expect(first && readChatCompletion(first)?.system).toContain('REFERENCE EXAMPLES');
});

test('a mistyped replay costs nothing, and a failed one leaves the reference alone', async () => {
  const args = `--corpus ${BUNDLE}`;
  await run('fusedReplay', args);
  const before = readReport(`fused-replay-${BUNDLE}.json`);
  // From here on, the list of requests belongs to the refused runs alone, so an empty list shows
  // that each was stopped before it asked a model. The last of them puts its folder beneath
  // `audio.wav`, which is a file.
  models.google.reset();
  const refused = await Promise.all(
    [
      '--backend locl',
      '--windowMs 20s',
      '--runtag x',
      `--out ${join(corpusPaths(BUNDLE, root).audioWav, 'runs')}`,
    ].map((typed) => run('fusedReplay', `${args} ${typed}`)),
  );
  expect(refused).toMatchObject([
    { code: 1, stderr: expect.stringContaining('--backend must be google or local') },
    { code: 1, stderr: expect.stringContaining('--windowMs must be a number, not "20s"') },
    { code: 1, stderr: expect.stringContaining('unknown: --runtag') },
    { code: 1, stderr: expect.stringContaining("audio.wav isn't a folder") },
  ]);
  expect(models.google.requests).toEqual([]);

  const wrongKey = { status: 400, body: { error: { message: 'API key not valid' } } };
  // The first request gets its own JSON back with status 200, which isn't an answer of the model,
  // and the next gets a 400.
  models.google.script((request) => ({ status: 200, body: request.json }), wrongKey);
  const failed = await run('fusedReplay', args);
  expect(failed).toMatchObject({ code: 1, stderr: expect.stringContaining('window 1/4: ') });
  // To the client, a refusal in words is an answer, which would look like a quiet meeting.
  const words = () => geminiAnswer({ text: 'I can’t help with that.' });
  models.google.reset();
  // Four scripted refusals cover all four windows, so nothing is left to report and the run fails.
  // With a single one, further down, the other three windows get their prepared answers, and the
  // run succeeds with a warning about 1 of 4.
  models.google.script(words, words, words, words);
  expect(await run('fusedReplay', args)).toMatchObject({
    code: 1,
    stderr: expect.stringContaining('no reply could be read'),
  });
  // Both failed runs had the same file name as the successful one, so this shows that neither
  // replaced its report.
  expect(readReport(`fused-replay-${BUNDLE}.json`)).toEqual(before);
  models.google.script(words);
  expect(await run('fusedReplay', `${args} --runTag gap`)).toMatchObject({
    code: 0,
    stdout: expect.stringContaining('⚠ 1/4 replies could not be read'),
  });
  expect(existsSync(join(root, 'none'))).toBe(false);
});

test('a replay that was cut off continues where it was, and keeps the times of its first windows', async () => {
  const args = `--corpus ${BUNDLE} --runTag cut`;
  // The empty result is still a readable reply, so the first window counts as done. The second
  // gets the 400 and ends the run.
  const slow = { ...geminiAnswer({ text: '{"utterances":[],"detect":{}}' }), delayMs: 700 };
  const wrongKey = { status: 400, body: { error: { message: 'API key not valid' } } };
  models.google.script(slow, wrongKey);
  expect(await run('fusedReplay', args)).toMatchObject({ code: 1 });
  models.google.reset();
  expect(await run('fusedReplay', args)).toMatchObject({ code: 0 });
  // One of four windows was answered before the cut, which leaves three to ask.
  expect(models.google.requests).toHaveLength(3);
  const { windows, latency } = readReport<FusedReplayReport>(`fused-replay-${BUNDLE}.cut.json`);
  expect(windows).toBe(4);
  // Only the window from before the cut was slowed, by 700 ms, so a maximum this high proves that
  // its time was kept with its reply. The 10 ms below that allow for imprecise timers.
  expect(latency.max).toBeGreaterThanOrEqual(690);
  expect(existsSync(fusedRunFiles(runs, BUNDLE, '.cut').replies)).toBe(false);
});

test('a judge compares a local run with the reference, and continues where it was cut off', async () => {
  const args = `--corpus ${BUNDLE}`;
  // The two runs can overlap because the local one has `.local` in its file names, while the cloud
  // one writes the reference.
  await Promise.all([
    run('fusedReplay', args),
    run('fusedReplay', `${args} --backend local --windowMs 30000`),
  ]);
  const refusal = { status: 401, body: { error: { message: 'invalid x-api-key' } } };
  const answer = (text: string) => anthropicAnswer({ text });
  models.anthropic.script(answer('{"worthSurfacing":1,"topicAccuracy":2}'), refusal);
  const failed = await run('fusedJudge', args);
  expect(failed).toMatchObject({
    code: 1,
    stderr: expect.stringMatching(/^\[fused-judge\] failed/),
  });
  expect(existsSync(join(runs, `fused-gap-${BUNDLE}.json`))).toBe(false);

  models.anthropic.reset();
  // Three verdicts are needed in all. The first was kept from the failed run, `NO` can't be read,
  // and the last comes from the prepared answers. The averages leave out the unreadable one, hence
  // a count of 1 on each side.
  models.anthropic.script(answer('NO'));
  const judged = await run('fusedJudge', args);
  expect(judged).toMatchObject({ code: 0, stdout: expect.stringContaining('⚠ 1 verdicts') });
  // The first card's verdict had already been paid for.
  expect(models.anthropic.requests).toHaveLength(2);
  expect(readReport(`fused-gap-${BUNDLE}.json`)).toMatchObject({
    judge: {
      local: { count: 1, avgWorthSurfacing: 1 },
      gold: { count: 1, avgWorthSurfacing: 2, lowWorthCount: 0 },
    },
  });
  expect(existsSync(join(runs, `fused-gap-${BUNDLE}.replies.jsonl`))).toBe(false);
});

test('the two-stage detector runs on the transcript, and a replay shows its result for comparison', async () => {
  const args = `--corpus ${BUNDLE}`;
  // Without a transcript there is nothing to detect in, so this must fail until `transcribeCorpus`
  // has run.
  expect(await run('detectReplay', args)).toMatchObject({ code: 1 });
  await run('transcribeCorpus', args);
  expect(await run('detectReplay', args)).toMatchObject({ code: 0, stderr: '' });
  const words = () => geminiAnswer({ text: 'I can’t help with that.' });
  models.google.script(words, words, words);
  expect(await run('detectReplay', args)).toMatchObject({
    code: 1,
    stderr: expect.stringContaining('no reply could be read'),
  });
  // This is read after the failed run, so the 3 pumps and 2 cards must still be those of the
  // successful one.
  const report = readReport<{ cards: number; pumps: number }>(`detect-replay-${BUNDLE}.json`);
  expect(report).toMatchObject({
    pumps: 3,
    cards: 2,
    detectModel: MODEL_REGISTRY.surfacingDetect.google,
  });
  await run('fusedReplay', args);
  expect(readReport(`fused-replay-${BUNDLE}.json`)).toMatchObject({ baseline: { cards: 2 } });
});

test('each window of a reference run becomes a pair with its own verdict', async () => {
  expect(await run('loraPairs', '--selfName Mira')).toMatchObject({ code: 1 });
  await run('fusedReplay', `--corpus ${BUNDLE} --windowMs 30000`);
  const mined = await run('loraPairs', '--selfName Mira');
  expect(mined).toMatchObject({ code: 0, stderr: '' });
  // The file has one JSON object per line; `trim` removes the final line break, which would
  // otherwise give an empty line that can't be parsed.
  const lines = readFileSync(join(root, 'lora', 'train.jsonl'), 'utf8')
    .trim()
    .split('\n');
  const answers = lines.map((line) => {
    const { messages } = JSON.parse(line) as { messages: { content: string }[] };
    return messages.map(({ content }) => content);
  });
  const { cardTopics } = readReport<FusedReplayReport>(`fused-replay-${BUNDLE}.json`);
  // A pair is positive exactly when a card starts at its window, at 0, 30 or 60 seconds; the
  // others teach silence. The comparison also fixes the number of pairs at three, and `detected`
  // has to be the first key of the answer.
  expect(answers.map(([, , answer]) => answer?.startsWith('{"detected":true'))).toEqual(
    [0, 30, 60].map((start) => cardTopics.some(({ t }) => t === start)),
  );
  expect(answers[1]?.[1]).toContain(`- ${cardTopics[0]?.topic}`);
  // Unlike an unknown source of examples, an unknown held-out meeting is an error: passing over it
  // could let the meeting into the training data.
  expect(await run('loraPairs', `--heldOut none`)).toMatchObject({
    code: 1,
    stderr: expect.stringContaining('held-out meeting "none" not found'),
  });
});

test('a live session hears the meeting at its own pace, and is scored by the moments that matter', async () => {
  const args = `--corpus ${BUNDLE}`;
  const { oracleJson, transcriptJson } = corpusPaths(BUNDLE, root);
  const inStep = { [LISTENER_VARIABLE]: models.local.url };
  const play = () => run('runReplay', `${args} --approach fused --speed 20`, inStep);
  // Each lacks its input, the session its moments and the oracle its transcript, so they can run
  // at the same time without one helping the other.
  const [unscored, unheard] = await Promise.all([play(), run('runOracle', args)]);
  expect(unscored).toMatchObject({ code: 1, stderr: expect.stringContaining('runOracle') });
  expect(unheard).toMatchObject({
    code: 1,
    stderr: expect.stringContaining('transcript is empty'),
  });
  expect(models.anthropic.requests).toEqual([]);

  // The transcript is written from the script, with seconds turned into milliseconds: a line from
  // second 20 gets `tsMs` 20000.
  const entries = SCRIPT.map(({ from, channel, text }) => {
    return { tsMs: from * 1000, channel, speaker: null, text, isFinal: true };
  });
  writeFileSync(transcriptJson, JSON.stringify(entries));
  expect(await run('runOracle', args)).toMatchObject({ code: 0, stderr: '' });
  const moments = readFileSync(oracleJson, 'utf8');
  // An answer that can't be read must not cost the moments found before, since the session below
  // is scored against them.
  models.anthropic.script(anthropicAnswer({ text: 'I could not say.' }));
  expect(await run('runOracle', args)).toMatchObject({ code: 1 });
  expect(readFileSync(oracleJson, 'utf8')).toBe(moments);

  const played = await play();
  expect(played).toMatchObject({ code: 0, stderr: '' });
  expect(played.stdout).toMatch(/precision: +1\.00\n +recall: +1\.00/);
  // Only the start of the folder's name is known here. The listing is sorted because `readdirSync`
  // promises no order.
  const [folder = ''] = readdirSync(runs).filter((name) => name.startsWith('fused-run_'));
  expect(readdirSync(join(runs, folder)).toSorted()).toEqual([
    'cards.json',
    'events.ndjson',
    'score.json',
    'summary.json',
  ]);
  expect(readReport(join(folder, 'summary.json'))).toMatchObject({ cardCount: 2, score: {} });
});
