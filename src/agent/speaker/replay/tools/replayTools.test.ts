/*
 * Runs the replay tools as separate processes in a temporary folder that holds a generated voice
 * corpus, then checks their exit codes, their output and the JSON they leave behind. The setup
 * teaches a voice store from the corpus without the reference meeting, and the tests share the
 * folder with it. Runs with their own `--out` or `--store` leave that first store as it was, so
 * the hedge test can still measure with it.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { afterAll, beforeAll, expect, test } from 'vitest';

import { REFERENCE, writeVoiceCorpus } from '../../../../../standins/sampleMeeting/voiceCorpus.ts';
import { childEnvironment } from '../../../../shared/childEnvironment.ts';
import { runProgram } from '../../../../shared/runProgram.ts';

// The tools as their users start them, one after the other, over recorded meetings.

const OUT = 'bakeoff-runs/hedge-replay';
let folder: string;
let modelPath: string;

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'kelvo-replay-'));
  ({ modelPath } = await writeVoiceCorpus(folder));
  // With the reference meeting held out, its voices are measured against a store that they didn't
  // teach. The hedge replay without arguments puts its result in this same folder.
  const taught = await run('enrolmentReplay', `--hold-out ${REFERENCE} --out ${OUT}`);
  expect(taught).toMatchObject({ code: 0, stderr: '' });
});
afterAll(() => rmSync(folder, { recursive: true }));

/**
 * Arguments are split at spaces, so none may contain one. The filter drops the empty string that
 * splitting '' yields. Relative paths end up in the temporary folder, because it is the working
 * directory. A failing tool is returned with its code, not thrown.
 */
async function run(tool: string, args = '') {
  const { code, stdout, stderr } = await runProgram(
    process.execPath,
    [
      '--import',
      import.meta.resolve('tsx'),
      join(import.meta.dirname, `${tool}.ts`),
      ...args.split(' ').filter((arg) => arg !== ''),
    ],
    {
      cwd: folder,
      timeoutMs: 60_000,
      env: childEnvironment(process.env, {
        KELVO_CORPUS_ROOT: folder,
        KELVO_TITANET_MODEL: modelPath,
      }),
    },
  );
  return { code, stdout, stderr };
}

function readResult(...path: string[]): unknown {
  return JSON.parse(readFileSync(join(folder, ...path), 'utf8'));
}

test('known voices are put to the test before a meeting teaches its own', async () => {
  expect(await run('enrolmentReplay', '--out all --clips 5')).toMatchObject({
    code: 0,
    stderr: '',
  });
  // Nobody is enrolled after the first meeting, so no name can be suggested in the second either.
  // That one enrols two people, and only then are there voices for the third to recognise.
  const silent = { fired: 0, correct: 0, wrong: 0 };
  expect(readResult('all', 'replay.json')).toMatchObject({
    reports: [
      { index: 1, identify: silent, storeAfter: { enrolled: [] } },
      { index: 2, identify: silent, storeAfter: { enrolled: ['Callum', 'Henrik'] } },
      { index: 3, identify: { fired: 17, correct: 17, wrong: 0, silent: 0 } },
    ],
  });
  expect(readdirSync(join(folder, 'all', 'clips'))).toHaveLength(5);

  // The reference meeting has now taught the voices that it is measured with.
  const flattered = await run('hedgeReplay', '--store all/kelvo-new.db');
  // Measuring with such a store is allowed, but stderr must say how to make a fair one.
  expect(flattered.code).toBe(0);
  expect(flattered.stderr).toContain(`--hold-out ${REFERENCE}`);
});

test('a withheld name counts as caught when it was wrong', async () => {
  expect(await run('hedgeReplay')).toMatchObject({ code: 0, stderr: '' });
  // All 16 wrong names are caught, and the cost stays at 0.
  expect(readResult(OUT, 'hedge.json')).toMatchObject({
    base: { correct: 23, wrong: 16 },
    catch: 16,
    cost: 0,
  });
});

test('whatever is missing is noticed before the work', async () => {
  const unready = await run('hedgeReplay', '--store none/kelvo-new.db');
  expect(unready.code).toBe(1);
  // The suggested command takes its output folder from the store path that was asked for, here
  // `none`.
  expect(unready.stderr).toContain(`--hold-out ${REFERENCE} --out 'none'`);
  const homeless = await run('hedgeReplay', '--out nowhere');
  expect(homeless).toMatchObject({ code: 1, stdout: '' });
  // The refused run mustn't leave an empty folder behind.
  expect(existsSync(join(folder, 'nowhere'))).toBe(false);
});
