/*
 * Checks the path of an answered question from its lookups to a line on disk. The record is built
 * with its empty optional fields removed, its grounding is derived from the calls that found
 * something, and the dump appends it to the file of its meeting or day. The dump tests write to
 * real files in a new folder each.
 */
import { readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';

import { expect, test } from 'vitest';

import { hashString } from '../../shared/hashString.ts';
import { newTestFolder } from '../../shared/testFolder.ts';
import type { FinishedCall } from './bindTools.ts';
import {
  buildInteractionRecord,
  countGroundingHits,
  deriveGroundingStatus,
  type InteractionRecord,
} from './interactionRecord.ts';
import { createInteractionsDump } from './interactionsDump.ts';

const callOf = (tool: string, text: string, more: Partial<FinishedCall> = {}): FinishedCall => ({
  tool: `mcp__kelvo__${tool}`,
  args: { query: 'retries' },
  result: { content: [{ type: 'text', text }], isError: false },
  ok: true,
  durationMs: 12,
  errorCode: undefined,
  ...more,
});

const recordOf = (more: Partial<InteractionRecord> = {}): InteractionRecord =>
  buildInteractionRecord({
    ts: Date.UTC(2026, 7, 10, 23, 59),
    surface: 'card_thread',
    runId: 'run_1',
    questionText: 'Which delay?',
    answerText: '',
    groundingStatus: 'not_found',
    latencyMs: 900,
    toolTrace: [],
    ok: true,
    ...more,
  });

test('a record has its fields in a fixed order, without empty ones', () => {
  // An empty string and an empty list are dropped, but an object stays even if it holds nothing.
  // `answerText` and `toolTrace` stay although they are empty, because only optional fields are
  // filtered.
  const record = recordOf({ model: '', toolsOffered: [], corpusManifest: { warm: {} } });
  expect(Object.keys(record)).toEqual([
    'ts',
    'surface',
    'runId',
    'questionText',
    'answerText',
    'groundingStatus',
    'latencyMs',
    'toolTrace',
    'ok',
    'corpusManifest',
  ]);
});

test('an answer is grounded in what its lookups found, not in the attempts', () => {
  // Each call fails for a different reason: its text reports no matches, its count is 0, its tool
  // isn't one that grounds an answer, or it didn't succeed.
  const trace = [
    callOf('grep', 'No matches.'),
    callOf('slack_search', '{"count":0,"messages":[]}', {
      result: { content: [{ type: 'text', text: '{}' }], resultCount: 0 },
    }),
    callOf('get_upcoming_meetings', 'A stand-up at nine.'),
    callOf('read_file', 'export const delay = 30;', { ok: false }),
  ];
  expect(countGroundingHits(trace)).toBe(0);
  expect(countGroundingHits([...trace, callOf('search_transcript', 'Callum: keep it')])).toBe(1);
});

test.each([
  [{}, 'not_found'],
  [{ groundingHits: 1 }, 'grounded'],
  [{ groundingHits: 2, budgetCapped: true }, 'budget_capped'],
  [{ groundingHits: 2, budgetCapped: true, timedOut: true }, 'timeout'],
])('the grounding of a run with %j is %s', (run, status) => {
  expect(deriveGroundingStatus(run)).toBe(status);
});

test('records of all surfaces are complete lines, in the order of the calls', async () => {
  const dir = join(newTestFolder(), 'interactions');
  const dump = createInteractionsDump({ KELVO_INTERACTIONS_DIR: dir });
  // The prompt contains the text at which `lineOf` splits the JSON, but its quotes are escaped
  // there, so the split still finds only the real field. The first call's text has 800,000
  // characters, so shorter records must wait for a slow one.
  const long = recordOf({
    userPrompt: 'He said "toolTrace":[1] – "é"\n',
    toolTrace: [
      callOf('read_file', 'const a = "\\n";\n'.repeat(50_000)),
      callOf('render_figma_frame', 'A'.repeat(300_000), { result: undefined, errorCode: 'THREW' }),
    ],
    meetingId: '../Team.7',
  });
  const records = [long, recordOf({ meetingId: '../Team.7' }), recordOf(), recordOf({ ok: false })];
  // `append` is passed on its own here, so it must not depend on `this`.
  await Promise.all(records.map(dump.append));

  // Each dot and slash in the meeting's ID becomes an underscore, so the ID can't lead out of the
  // folder. The day is taken in UTC, so 23:59 still belongs to 10 August.
  expect(readdirSync(dir)).toEqual(['___Team_7.jsonl', 'no-meeting-2026-08-10.jsonl']);
  const lines = readdirSync(dir).flatMap((name) =>
    readFileSync(join(dir, name), 'utf8').trimEnd().split('\n'),
  );
  expect(lines).toEqual(records.map((record) => JSON.stringify(record)));
  expect(statSync(join(dir, '___Team_7.jsonl')).mode & 0o777).toBe(0o600);
});

test('whether to keep records is checked for each of them', async () => {
  const dir = join(newTestFolder(), 'interactions');
  const env: Record<string, string> = { KELVO_INTERACTIONS_DIR: dir };
  const dump = createInteractionsDump(env);
  // The dump keeps this same object and reads it at each append, so a change after its creation
  // takes effect.
  env['KELVO_INTERACTIONS_DUMP'] = ' OFF ';
  await dump.append(recordOf());
  expect(() => readdirSync(dir)).toThrow('ENOENT');
  env['KELVO_INTERACTIONS_DUMP'] = '';
  await dump.append(recordOf());
  expect(readdirSync(dir)).toHaveLength(1);
});

// Records store this hash for the list of repositories, so a different algorithm would make old
// and new records incomparable.
test('the fingerprint is the same as in recorded files', () => {
  expect([hashString('abc'), hashString('')]).toEqual(['3772q3', (5381).toString(36)]);
});
