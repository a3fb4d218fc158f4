import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';

import Database from 'better-sqlite3';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';

import { geminiAnswer, geminiFailures, readGemini } from '../../../standins/models/gemini.ts';
import { type ModelStandins, startModelStandins } from '../../../standins/models/modelStandins.ts';
import { openaiAnswer } from '../../../standins/models/openai.ts';
import { HANG } from '../../../standins/models/scriptedServer.ts';
import { enrichmentAnswers } from '../../../standins/sampleMeeting/enrichmentAnswers.ts';
import { readRecording } from '../../../standins/sampleMeeting/recording.ts';
import { writeSampleDump } from '../../../standins/sampleMeeting/sampleDump.ts';
import { sampleMeetingAnswers } from '../../../standins/sampleMeeting/sampleMeetingAnswers.ts';
import { SCRIPT } from '../../../standins/sampleMeeting/script.ts';
import { createMemoryManager } from '../../data/memory/memoryManager.ts';
import { newTestFolder } from '../../shared/testFolder.ts';
import { runTool } from '../toolkit/testTool.ts';

// Replays the windows that a development build kept of the sample meeting.

const STARTED_AT = Date.UTC(2026, 7, 10, 9);
let recording: Buffer;
let models: ModelStandins;
let root: string;
let dump: string;

beforeAll(async () => {
  recording = await readRecording();
  models = await startModelStandins({
    prepared: [sampleMeetingAnswers(recording), enrichmentAnswers],
  });
});
afterAll(() => models.close());

beforeEach(() => {
  // Without the reset, unused scripted replies and the list of past requests would carry over into
  // the next test, and the checks on the number of requests would depend on the order of the
  // tests.
  for (const vendor of [models.google, models.openai, models.local]) vendor.reset();
  root = newTestFolder();
  dump = join(root, 'm1.jsonl');
});

const run = (tool: string, args: string) =>
  runTool(
    tool,
    args,
    {
      GOOGLE_API_KEY: 'key-of-the-test',
      GOOGLE_GEMINI_BASE_URL: models.google.url,
      OPENAI_API_KEY: 'key-of-the-test',
      OPENAI_BASE_URL: `${models.openai.url}/v1`,
      KELVO_LLAMA_SERVER_URL: models.local.url,
      KELVO_USER_DATA: root,
      KELVO_ASR_FRAME_CADENCE: 'on',
      KELVO_ASR_FRAME_FRONTLOAD: '1',
    },
    root,
  );

/**
 * The dump below has four windows, and the run with the wrong key has no limit. One failure for
 * each window leaves none to be answered from the prepared replies.
 */
const wrongKey = () => Array.from({ length: 4 }, () => geminiFailures.invalidKey());

test('the cloud model is shown next to what the meeting kept, and a wrong key is a failure', async () => {
  await writeSampleDump(dump, recording, { frameJpegBase64: '/9j/' });
  const shown = await run('replayGeminiReference', `${dump} --cadence --limit 2`);
  expect(shown).toMatchObject({ code: 0, stderr: '' });
  // The count is taken over the whole dump, before the limit of 2 applies: 8 rows, two for each of
  // the 4 windows.
  expect(shown.stdout).toContain('(deduped 8 raw/final rows → 4 windows)');
  expect(shown.stdout).toMatch(/detects: +Gemma=1 +Gemini=1/);
  expect(shown.stdout).toContain('compared 1 skipped window(s)');
  models.google.script(...wrongKey());
  expect(await run('replayGeminiReference', dump)).toMatchObject({
    code: 1,
    stderr: expect.stringContaining('no window was answered'),
  });
});

test('voices get names from the screen, and a failed call doesn’t count as an answer', async () => {
  await writeSampleDump(dump, recording, { frameJpegBase64: '/9j/', isAnonymous: true });
  const names = { assignments: [{ label: 'A', name: 'Henrik Dahl' }] };
  // The replies are used in order, so the first window gets a name and the second gets the error.
  models.openai.script(openaiAnswer({ text: JSON.stringify(names) }), {
    status: 401,
    body: { error: { message: 'Incorrect API key provided' } },
  });
  const shown = await run('replayNameResolve', `--dump ${dump} --limit 2`);
  expect(shown.stdout).toMatch(/window 1\/2 .* → resolved=\[A\]/);
  expect(shown.stdout).toMatch(/window 2\/2 .* → FAILED: .*Incorrect API key/);
  // One failed window out of two is reported but doesn't fail the run, so the exit code stays 0.
  expect(shown).toMatchObject({ code: 0, stdout: expect.stringContaining('1 windows FAILED') });
});

test('an adapter is compared with the plain model, and a dead server leaves the report alone', async () => {
  await writeSampleDump(dump, recording, { windowMs: 30_000 });
  expect(await run('replayShadowDump', `--dump ${dump}`)).toMatchObject({ code: 0, stderr: '' });
  // The report is kept as text, so that the last line of the test can notice even a change in its
  // formatting.
  const report = readFileSync(join(root, 'shadow-m1.json'), 'utf8');
  expect(JSON.parse(report)).toMatchObject({ summary: { lora: { agree: 2, failed: 0 } } });
  // Both are asked at the same time, so either may come first.
  const scales = models.local.requests.slice(0, 2).map(({ json }) => {
    return (json as { lora: { scale: number }[] }).lora[0]?.scale;
  });
  // Scale 0 switches the adapter off and scale 1 applies it in full. Comparing sets ignores the
  // order but still requires both.
  expect(new Set(scales)).toEqual(new Set([0, 1]));
  // One window leads to two requests, one with the adapter and one without, so both have to hang.
  // The other run talks to a different address and uses up neither of them.
  models.local.script(HANG, HANG);
  const [slow, dead] = await Promise.all([
    run('replayShadowDump', `--dump ${dump} --limit 1 --timeoutMs 300`),
    run('replayShadowDump', `--dump ${dump} --server http://127.0.0.1:9`),
  ]);
  expect(slow).toMatchObject({ code: 1, stderr: expect.stringContaining('timeout') });
  expect(dead.code).toBe(1);
  // A run that fails must not replace the result of an earlier one that succeeded.
  expect(readFileSync(join(root, 'shadow-m1.json'), 'utf8')).toBe(report);
});

test('a badly named meeting is rebuilt in the memory, or left untouched', async () => {
  // The start time matters here, since the tool compares the date of the recording with that of
  // the stored meeting. Months count from 0 in Date.UTC, so the 7 in STARTED_AT is August.
  await writeSampleDump(dump, recording, { startedAt: STARTED_AT });
  const account = { tokenFor: async () => undefined };
  const webAppUrl = 'http://127.0.0.1:9';
  const manager = createMemoryManager({ userDataDir: root, webAppUrl, account });
  const { transcripts } = await manager.forUser('u');
  const old = { text: 'Badly named', speaker: 'A', isFinal: true };
  // This single line stands for the old, badly named transcript. As long as it is the only one
  // stored, nothing has been rebuilt.
  await transcripts.append('m1', [{ ...old, timestamp: '2026-08-10T09:00:01.000Z' }]);
  const later = join(root, 'later.jsonl');
  // Seven days of 86,400,000 ms move the start from 10 to 17 August, the date that the last
  // refusal below must name.
  await writeSampleDump(later, recording, { startedAt: STARTED_AT + 7 * 86_400_000 });
  const stored = async () => (await transcripts.getFinalSegments('m1')).map(({ text }) => text);

  // The five runs can share one memory at the same time because each is expected to stop before it
  // writes. With --limit 1, one of the four windows is replayed, which is why the refusal speaks
  // of 3 left out.
  const refused = await Promise.all(
    [
      `${dump} --meeting m2 --user u`,
      `${dump} --meeting m1 --user nobody`,
      `${dump} --meeting m1 --db ${root}/none.db`,
      `${dump} --meeting m1 --user u --limit 1`,
      `${later} --meeting m1 --user u`,
    ].map((args) => run('replayIngest', args)),
  );
  expect(refused).toMatchObject([
    { code: 1, stderr: expect.stringContaining('has no meeting "m2"') },
    { code: 1, stderr: expect.stringContaining('has no memory') },
    { code: 1, stderr: expect.stringContaining('there is no memory') },
    { code: 1, stderr: expect.stringContaining('would leave 3 windows out') },
    { code: 1, stderr: expect.stringContaining('the recording is from 2026-08-17') },
  ]);
  // The refusals have to come before the first model call, so that a mistake in the arguments
  // costs nothing.
  expect(models.google.requests).toHaveLength(0);
  // Looking for a memory must not create one, neither at the path from --db nor for an unknown
  // user.
  expect(existsSync(join(root, 'none.db')) || existsSync(join(root, 'memory', 'nobody'))).toBe(
    false,
  );

  const hear = sampleMeetingAnswers(recording);
  // The first request gets the proper answer for its window and the second is refused, so the
  // replay breaks off with part of the meeting done.
  models.google.script((request) => {
    const ask = readGemini(request);
    return geminiAnswer((ask && hear(ask)) ?? {});
  }, geminiFailures.invalidKey());
  const gap = await run('replayIngest', `${dump} --meeting m1 --user u`);
  expect(gap).toMatchObject({ code: 1, stderr: expect.stringContaining('a window failed') });
  // The answered window must not have been stored, since a memory with half of the meeting would
  // be worse than the old one.
  expect(await stored()).toEqual(['Badly named']);

  // This also clears the list of requests, so the number checked below belongs to the second
  // attempt alone.
  models.google.reset();
  const done = await run('replayIngest', `${dump} --meeting m1 --user u`);
  expect(done).toMatchObject({ code: 0, stderr: '', stdout: expect.stringContaining('✓') });
  // The texts are joined before they are compared, so it doesn't matter where the tool splits the
  // speech into segments.
  expect((await stored()).join(' ')).toBe(SCRIPT.map(({ text }) => text).join(' '));
  // Three windows and the write-up. The first window had already been paid for.
  expect(models.google.requests).toHaveLength(5);
  const db = new Database(join(root, 'memory', 'u', 'store.db'), { readonly: true });
  const records = db.prepare('SELECT DISTINCT created_at AS at, user_id AS u FROM memory_records');
  // With DISTINCT, a single row means that all records share one user and one time. That time lies
  // within the meeting, not at the moment of the replay.
  expect(records.all()).toEqual([{ at: expect.stringMatching(/^2026-08-10T09:01:/), u: 'u' }]);
  db.close();
});
