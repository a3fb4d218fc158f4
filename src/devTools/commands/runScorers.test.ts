/*
 * Runs the scorers tool from start to finish on a sample meeting in a new test folder and checks
 * what it prints and writes. The setup gives the tool its three sources: a recording dump, a file
 * of asked questions and a card in the user's store. A first run checks the readable report, and a
 * second one the JSON. The last runs check that mistyped options fail without leaving a report, so
 * the number of files in the analysis folder carries over from step to step.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

import { expect, test } from 'vitest';

import { readRecording } from '../../../standins/sampleMeeting/recording.ts';
import { writeSampleDump } from '../../../standins/sampleMeeting/sampleDump.ts';
import { saveCard } from '../../data/memory/cardStore.ts';
import { openDatabase } from '../../data/memory/database.ts';
import { partitionFolder } from '../../data/memory/partitionFolder.ts';
import { buildSurfacingUserPrompt } from '../../data/prompts/gatherPrompt.ts';
import { newTestFolder } from '../../shared/testFolder.ts';
import type { ScorersReport } from '../scorers/scorers.ts';
import { runTool } from '../toolkit/testTool.ts';

test('a meeting’s records show which card was useful and which questions detection missed', async () => {
  const root = newTestFolder();
  const userData = join(root, 'data');
  const startedAt = Date.parse('2026-10-01T10:00Z');
  mkdirSync(join(root, 'live-captures'));
  mkdirSync(join(root, 'interactions'));
  // The dump and the card below are timed from the same startedAt, which lets the tool compare
  // when the card appeared with what was said afterwards.
  await writeSampleDump(join(root, 'live-captures', 'sample.jsonl'), await readRecording(), {
    startedAt,
  });
  // A question about something the meeting discussed. The records below are copies of it that
  // differ in just the fields that matter for their case.
  const asked = {
    runId: 'r1',
    meetingId: 'sample',
    questionText: 'How often did the retry worker send orders to the warehouse?',
    surface: 'mobile_voice',
  };
  const outside = { ...asked, questionText: 'When is the next company holiday?' };
  // A topic that live detection found is not a question, but a query typed in the meeting is.
  const detectedTopic = 'retry worker and warehouse orders';
  const found = {
    ...asked,
    surface: 'live_pump',
    questionText: detectedTopic,
    userPrompt: buildSurfacingUserPrompt({ transcriptWindow: '', detectedTopic }),
  };
  const explicitQuery = 'When does the warehouse get an order? ';
  const typed = {
    ...found,
    questionText: explicitQuery,
    userPrompt: buildSurfacingUserPrompt({ transcriptWindow: '', explicitQuery }),
  };
  // Four whole records and one that breaks off in the middle, like the last line of a file whose
  // writer was stopped. The tool has to read past it.
  const records = [asked, outside, found, typed].map((record) => JSON.stringify(record));
  writeFileSync(join(root, 'interactions', 'sample.jsonl'), [...records, '{"torn', ''].join('\n'));
  const folder = partitionFolder(join(userData, 'memory'), 'mira@kelvo');
  // Kept open, as in the running program.
  const db = openDatabase(join(folder, 'store.db'));
  // The card appears 35 seconds into the meeting, so with the 30-second window of the first run a
  // repetition counts until second 65.
  const card = {
    id: 'c1',
    timestamp: startedAt + 35_000,
    title: 'Idempotency key',
    sections: [{ heading: 'Table', items: ['A unique column for the request', 'Second attempt'] }],
  };
  await saveCard(db, { userId: 'mira@kelvo', meetingId: 'sample', card });

  // Both environment variables point into the test folder, so the tool reads these records instead
  // of a real user's data.
  const run = (args: string) =>
    runTool('runScorers', args, { KELVO_CORPUS_ROOT: root, KELVO_USER_DATA: userData }, root);
  const { code, stdout, stderr } = await run('--window-ms 30000');
  expect({ code, stderr }).toEqual({ code: 0, stderr: '' });
  expect(stdout).toContain('1/1 cards spoken aloud (100.0%) across 1 meeting(s)');
  // The detected topic is left out, which leaves three scored questions. The holiday question is
  // the external one, and the spoken and the typed question are the two candidates.
  expect(stdout).toContain('2 recall-miss candidate(s) / 3 scored, 1 external, 0 skipped');
  expect(stdout).toContain('[S6] diarization: 3/13 utterances');

  const json = await run('--json-only --user mira@kelvo');
  const printed = JSON.parse(json.stdout) as ScorersReport;
  // This run gives no --window-ms, so the report must show the default of 60 seconds.
  expect(printed.spokeItAloud.perMeeting[0]?.options.windowMs).toBe(60_000);
  const written = readdirSync(join(root, 'analysis'));
  expect(written).toHaveLength(2);
  // The names contain the time of the run, so the second in sorted order belongs to the second
  // run.
  const last = readFileSync(join(root, 'analysis', written.toSorted()[1] ?? ''), 'utf8');
  expect(JSON.parse(last)).toEqual(printed);

  for (const mistyped of [
    '--user nobody',
    '--userdata nowhere',
    '--window-ms soon',
    '--meeting smple',
  ]) {
    // The empty stdout matters as much as the exit code: a script that reads the JSON must not get
    // half a report.
    expect(await run(`${mistyped} --json-only`)).toMatchObject({ code: 1, stdout: '' });
  }
  expect(readdirSync(join(root, 'analysis'))).toHaveLength(2);
  db.close();
});
