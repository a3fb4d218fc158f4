/*
 * Runs the replay tools as separate programs on a generated set of meetings and checks exit codes,
 * messages and result files. The setup writes the meetings into a temporary folder and teaches one
 * store of voices from which the reference meeting is withheld; several tests then read that
 * store. The tests run concurrently, so they may share this input but must write under different
 * names. Expected counts belong to the generated meetings and change with them.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { afterAll, beforeAll, expect, test } from 'vitest';

import {
  REFERENCE,
  VOICE_CORPUS,
  writeVoiceCorpus,
} from '../../../standins/sampleMeeting/voiceCorpus.ts';
import { childEnvironment } from '../../shared/childEnvironment.ts';
import { runProgram } from '../../shared/runProgram.ts';
import { runTool } from '../toolkit/testTool.ts';

// Runs the tools as their users do, on recorded meetings. Each test has its own folder for results.

const OUT = 'bakeoff-runs/hedge-replay';
let folder: string;
/**
 * Filled in by the setup, so it can't be read while the tests are being declared.
 */
let modelPath: string;

// The tests without a store of their own depend on this one. Checking the exit code and stderr
// here makes a failed preparation show up once, and not as a puzzling failure in each of them.
beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'kelvo-replay-'));
  ({ modelPath } = await writeVoiceCorpus(folder));
  const taught = await run('enrolmentReplay', `--hold-out ${REFERENCE} --out ${OUT}`);
  expect(taught).toMatchObject({ code: 0, stderr: '' });
});
afterAll(() => rmSync(folder, { recursive: true }));

/**
 * A function and not a constant, because the model's path is known only after the setup. Another
 * root lets a test run against altered facts.
 */
const environment = (corpusRoot = folder) => ({
  KELVO_CORPUS_ROOT: corpusRoot,
  KELVO_TITANET_MODEL: modelPath,
});

/**
 * Tools run inside the temporary folder, so a relative path such as `all` ends up where readResult
 * looks for it.
 */
async function run(tool: string, args = '', corpusRoot?: string) {
  return await runTool(tool, args, environment(corpusRoot), folder);
}

/**
 * Returns unknown, so that a test has to match the shape or state the type it expects.
 */
function readResult(...path: string[]): unknown {
  return JSON.parse(readFileSync(join(folder, ...path), 'utf8'));
}

test.concurrent('known voices are tested before a meeting teaches its own', async () => {
  expect(await run('enrolmentReplay', '--out all --clips 5')).toMatchObject({
    code: 0,
    stderr: '',
  });
  // What a meeting reports when no voice is known yet. The second meeting is silent as well,
  // although it teaches two voices: they enter the store only after it was tested. The third can
  // then name 15 lines.
  const silent = { fired: 0, correct: 0, wrong: 0 };
  expect(readResult('all', 'replay.json')).toMatchObject({
    reports: [
      { index: 1, identify: silent, storeAfter: { enrolled: [] } },
      { index: 2, identify: silent, storeAfter: { enrolled: ['Callum', 'Henrik'] } },
      { index: 3, identify: { fired: 15, correct: 15, wrong: 0, silent: 0 } },
    ],
  });
  expect(readdirSync(join(folder, 'all', 'clips'))).toHaveLength(5);

  // The store has now learnt from the reference meeting, on which it is then measured.
  const biased = await run('hedgeReplay', '--store all/kelvo-new.db --out all');
  // Measuring on a meeting that the store has learnt from is allowed, so the run succeeds, but
  // stderr names the option that avoids it.
  expect(biased.code).toBe(0);
  expect(biased.stderr).toContain(`--hold-out ${REFERENCE}`);
});

test.concurrent('a withheld name counts as caught if it was wrong', async () => {
  expect(await run('hedgeReplay')).toMatchObject({ code: 0, stderr: '' });
  // All 8 wrong names are withheld and none of the 26 correct ones is lost, hence a catch of 8 at
  // a cost of 0.
  expect(readResult(OUT, 'hedge.json')).toMatchObject({
    base: { correct: 26, wrong: 8 },
    catch: 8,
    cost: 0,
    unscorableHeld: 8,
  });
});

test.concurrent('four policies are compared on the same lines', async () => {
  expect(await run('policyReplay')).toMatchObject({ code: 0, stderr: '' });
  // The 39 lines are 26 correct, 8 wrong and 5 hedged. With a wrong name weighing 5, the baseline
  // is worth 26 - 5 × 8 = -14. Withholding the 8 wrong names gives 26, and turning them into
  // correct ones gives 26 + 8 = 34.
  expect(readResult(OUT, 'policy3.json')).toMatchObject({
    windows: 7,
    D: 39,
    baseline: { correct: 26, wrong: 8, hedged: 5 },
    hedge: { catch: 8, cost: 0 },
    rename: { w2c: 8, w2w: 0, c2w: 0, c2c: 0, unverified: 8, verified: 8 },
    utility: { BASELINE: { 5: -14 }, HEDGE: { 5: 26 }, RENAME: { 5: 34 } },
    crossoverLambda: { RENAME: null },
  });
});

test.concurrent("scoring only a line's speech makes more lines scorable, and changes no verdict", async () => {
  expect(await run('spanGeometryReplay')).toMatchObject({ code: 0, stderr: '' });
  // Both other geometries can score 45 lines instead of 39, which is six more.
  expect(readResult(OUT, 'spanGeometry.json')).toMatchObject({
    summary: { SHIPPED: { D: 39, catch: 8 }, CLIPPED: { D: 45 }, SPLIT: { D: 45 } },
    clip: { distinctSpans: 24, zeroFar: 6 },
    prior: { pairedSpans: 18, fireShared: 16 },
  });

  // The probe has to arrive at the same 18 spans that the replay above reports as paired.
  const { code, stdout } = await run('spanGeometryProbe');
  expect([code, stdout]).toEqual([0, expect.stringContaining('18 distinct spans')]);
  expect(await run('earcheckUnverified', '--out check.html')).toMatchObject({ code: 0 });
  const page = readFileSync(join(folder, 'check.html'), 'utf8');
  // The page carries its sound inside itself as data, so counting the embedded sources counts the
  // clips.
  expect(page.match(/src="data:audio/g)).toHaveLength(3);
  expect(page).toContain('reps 1,2,3');
});

test.concurrent('figures that the reference scorer doesn’t confirm aren’t shown', async () => {
  const facts = readFileSync(join(folder, 'speaker-replay', 'corpus.json'), 'utf8');
  const other = join(folder, 'other');
  mkdirSync(join(other, 'speaker-replay'), { recursive: true });
  // Only the first match is replaced. The facts now claim 9 wrong names where the tools count 8.
  const otherFacts = facts.replace('"wrong": 8', '"wrong": 9');
  writeFileSync(join(other, 'speaker-replay', 'corpus.json'), otherFacts);
  // Recordings and run are still the original ones, so the altered count is the only thing that
  // can cause the abort.
  const args = `--root ${folder}/bakeoff-corpus --run ${folder}/speaker-replay/run --out other`;
  const tools = ['hedgeReplay', 'policyReplay', 'spanGeometryReplay'];
  // Status 2 is expected from the three tools alike, which sets a failed confirmation apart from
  // an ordinary error with status 1.
  for (const { code, stderr } of await Promise.all(tools.map((tool) => run(tool, args, other)))) {
    expect([code, stderr]).toEqual([2, expect.stringContaining('⛔ ABORT')]);
  }
});

test.concurrent('a geometry that changes a verdict voids the run', async () => {
  const other = join(folder, 'flipped');
  const bundle = join(other, 'bakeoff-corpus', REFERENCE);
  mkdirSync(bundle, { recursive: true });
  const source = join(folder, 'bakeoff-corpus', REFERENCE);
  // Linked and not copied, since only the labels differ in this meeting.
  for (const name of ['audio.wav', 'meta.json', 'diarization.json']) {
    symlinkSync(join(source, name), join(bundle, name));
  }
  const gold = JSON.parse(readFileSync(join(source, 'speaker_gold.json'), 'utf8')) as {
    segments: { start: number; end: number; speaker: string }[];
  };
  // These labels claim that somebody speaks in the long silence after the first line.
  const [first, ...rest] = gold.segments;
  const silence = { start: 5.4, end: 13.4, speaker: 'Callum' };
  // The first line is cut off at 5.4 s, and the invented speech fills the eight seconds up to 13.4
  // s, so the two don't overlap.
  const segments = [{ ...first, end: 5.4 }, silence, ...rest];
  writeFileSync(join(bundle, 'speaker_gold.json'), JSON.stringify({ segments }));
  mkdirSync(join(other, 'speaker-replay'));
  const facts = readFileSync(join(folder, 'speaker-replay', 'corpus.json'), 'utf8');
  // The new labels make three more names wrong, 8 + 3 = 11. Without this change the tool would
  // stop at the comparison with the reference count, with status 2, and not get as far as the
  // flipped verdicts.
  const counted = facts.replace('"wrong": 8', '"wrong": 11');
  writeFileSync(join(other, 'speaker-replay', 'corpus.json'), counted);

  const args = `--run ${folder}/speaker-replay/run --out ${other}`;
  const { code, stderr } = await run('spanGeometryReplay', args, other);
  expect([code, stderr]).toEqual([
    3,
    expect.stringContaining('3 verdict(s) flipped under CLIPPED'),
  ]);
  // The flipped verdicts are kept for inspection under a name of their own, while the regular
  // result must not exist.
  expect(readResult('flipped', 'spanGeometry_FLIPS_CLIPPED.json')).toHaveLength(3);
  expect(existsSync(join(other, 'spanGeometry.json'))).toBe(false);
});

test.concurrent('the speech instrument is validated on a whole recording', async () => {
  const oracle = join(folder, 'speaker-replay', 'channelOracle.json');
  expect(await run('validateSpeechClip', `--oracle ${oracle}`)).toMatchObject({
    code: 0,
    stderr: '',
  });
  const other = join(folder, 'other.json');
  // Changes one label and leaves the figures alone, so exactly one label mismatch and no numeric
  // one may be reported.
  writeFileSync(other, readFileSync(oracle, 'utf8').replace('"OTHER"', '"SELF"'));
  const { code, stdout } = await run('validateSpeechClip', `--oracle ${other}`);
  expect([code, stdout]).toEqual([2, expect.stringContaining(': 1 label mismatches, 0 numeric')]);
});

test.concurrent('voices that a listener named are recognised in the next meeting, and a corrected name takes effect immediately', async () => {
  // Enrolling needs the queue that the first stage writes, so it has to fail before that stage has
  // run.
  expect(await run('coldStartReplay', '--stage enrol --out cold')).toMatchObject({ code: 1 });
  expect(await run('coldStartReplay', '--out cold')).toMatchObject({ code: 0, stderr: '' });
  const queue = readResult('cold', 'queue.json') as { meeting: string; cluster: number }[];
  expect(queue).toHaveLength(4);
  // Answers the queue in its order and enrols again. Keys have the form meeting#cluster, and `?`
  // stands for a voice that wasn't recognised. Returned are the enrolled name and the command for
  // the next step, or undefined if the output lacks either.
  const teach = async (...names: string[]) => {
    const named = queue.map(({ meeting, cluster }, at) => [`${meeting}#${cluster}`, names[at]]);
    writeFileSync(join(folder, 'cold', 'names.json'), JSON.stringify(Object.fromEntries(named)));
    const { stdout } = await run('coldStartReplay', '--stage enrol --out cold');
    // The name reaches to the last bracket on its line, so a second name there would spoil the
    // comparison. `[^]*` also crosses line breaks. `npx tsx` is left out of the captured command.
    return /enrolled: (?<name>.*)\([^]*now: +npx tsx (?<next>.*)/.exec(stdout)?.groups;
  };
  expect(await teach('Calum', '?', '?', 'Calum')).toMatchObject({ name: 'Calum' });
  // The same voices under a corrected spelling. The match below is exact, so the old spelling must
  // be gone from the output.
  const taught = await teach('Callum', '?', '?', 'Callum');
  expect(taught).toMatchObject({ name: 'Callum' });
  // The last line of its output is a command to copy.
  const shell = `exec '${process.execPath}' --import '${import.meta.resolve('tsx')}' ${taught?.['next']}`;
  const env = childEnvironment(process.env, environment());
  // A shell runs the command, so any quotes in it are resolved as they would be for a user who
  // pastes it. The limit is five minutes.
  const next = await runProgram('sh', ['-c', shell], { cwd: folder, env, timeoutMs: 300_000 });
  expect(next).toMatchObject({ code: 0, stderr: '' });
});

test.concurrent('the model’s votes assign a name to a voice, right or wrong', async () => {
  expect(await run('modelMajority')).toMatchObject({ code: 0, stderr: '' });
  const { armA, armB } = readResult('speaker-replay', 'mm', 'model_majority.json') as {
    [arm: string]: { gold: string; plurality: string | null; verdict: string }[];
  };
  const judged = (arm?: typeof armA) =>
    arm?.map(({ gold, plurality, verdict }) => [gold, plurality, verdict]);
  // The verdict compares the name with the most votes to the true one. Henrik's voice got Callum's
  // name, which has to be reported as wrong and not corrected.
  expect(judged(armA)).toEqual([
    ['Henrik Dahl', 'Callum Reid', 'WRONG'],
    ['Callum Reid', 'Callum Reid', 'CORRECT'],
  ]);
  // A voice without votes has a verdict of its own and isn't counted as wrong.
  expect(judged(armB)).toContainEqual(['Mira Solberg', null, 'NO_VOTES']);
});

test.concurrent('each recording is replayed with the voices learnt from the others', async () => {
  // Leaves out the first two recordings. The empty defaults only satisfy the type checker.
  const [first = '', second = ''] = VOICE_CORPUS.slice(2);
  // Each store is taught without the recording it will be used on, and its folder carries that
  // recording's name.
  const store = (bundle: string) => `--hold-out ${bundle} --out bakeoff-runs/corpus-lomo/${bundle}`;
  await Promise.all([first, second].map((bundle) => run('enrolmentReplay', store(bundle))));
  // Without --bundles the tool also wants a store for the reference meeting, which wasn't made
  // here. It must say so before it prints any results.
  const early = await run('corpusPolicyReplay');
  expect([early.code, early.stdout]).toEqual([1, '']);
  expect(early.stderr).toContain(`no leave-one-out store for ${REFERENCE}`);

  const bundles = `${first},${second}`;
  expect(await run('corpusPolicyReplay', `--bundles ${bundles}`)).toMatchObject({ stderr: '' });
  const { recs, unmapped } = readResult('bakeoff-runs', 'corpus-policy', 'corpusRaw.json') as {
    recs: { firedAsRun: boolean; goldSplit: string | null; vSplit: Record<string, string> }[];
    unmapped: object;
  };
  expect(recs).toHaveLength(168);
  expect(unmapped).toEqual({});
  // Only lines that were given a name and have a known speaker can be judged.
  const judged = recs.filter(({ firedAsRun, goldSplit }) => firedAsRun && goldSplit);
  // A set with one element proves that the judged lines share the same four verdicts. They are
  // compared as text, so the order of the keys matters too.
  expect(new Set(judged.map(({ vSplit }) => JSON.stringify(vSplit)))).toEqual(
    new Set(['{"BASELINE":"wrong","HEDGE":"rejected","RENAME":"correct","RENAME_SG":"correct"}']),
  );
});

test.concurrent('anything that is missing is noticed before the work begins', async () => {
  // The error has to contain the options that would create the absent store, with the folder taken
  // from the given path.
  const unready = await run('hedgeReplay', '--store none/kelvo-new.db');
  expect(unready.code).toBe(1);
  expect(unready.stderr).toContain(`--hold-out ${REFERENCE} --out 'none'`);
  const noFolder = await run('hedgeReplay', '--out nowhere');
  expect(noFolder).toMatchObject({ code: 1, stdout: '' });
  // A refused run must not leave an empty folder behind.
  expect(existsSync(join(folder, 'nowhere'))).toBe(false);
  // One letter too many in the name. Accepted silently, it would withhold nothing and teach the
  // store from the very meeting it should be tested on.
  const mistyped = await run('enrolmentReplay', `--hold-out ${REFERENCE}x --out mistyped`);
  expect(mistyped).toMatchObject({ code: 1, stdout: '' });
  expect(mistyped.stderr).toContain(`has no recording ${REFERENCE}x`);
  // Nothing lies before the first recording, so there would be no voices to learn.
  const early = await run('coldStartReplay', `--before ${VOICE_CORPUS[0]}`);
  expect(early).toMatchObject({ code: 1, stdout: '' });
  expect(early.stderr).toContain('has no unlabelled recordings from before');
  const noFacts = await run('coldStartReplay', '', join(folder, 'none'));
  expect(noFacts).toMatchObject({ code: 1, stdout: '' });
  expect(noFacts.stderr).toMatch(/standins\/sampleMeeting\/writeVoiceCorpus\.ts'? FOLDER/);
});
