/*
 * Tests whether the names that a model gives to single lines can, taken as votes, name the voices
 * of a meeting. Lines that are the engineer's own or were rejected are set aside; the others are
 * grouped by voice, and the votes are counted for each group. The same votes are counted over
 * several groupings: the live one from each of three repetitions, one from the manual labels, and
 * a control with shuffled votes. Each report returns its rows, which feed the pass or fail verdict
 * and the JSON file.
 */
import { join } from 'node:path';

import { wavSeconds } from '../../agent/asr/audio/wav.ts';
import { MIN_PRIOR_SPAN_SECONDS } from '../../agent/asr/perception/nameHedge.ts';
import { extractChannel } from '../../agent/asr/perception/windowVoices.ts';
import { createMeetingVoices } from '../../agent/speaker/meetingVoices.ts';
import { ENROLMENT_MIN_SECONDS } from '../../agent/speaker/voiceprintEnrolment.ts';
import type { PcmAudio } from '../../shared/encodeWav.ts';
import { writeJsonFile } from '../../shared/jsonFile.ts';
import { runCommand } from '../toolkit/commandLine.ts';
import { assertWritableFolder } from '../toolkit/outputFolder.ts';
import { readCorpusFacts, replayFolder, shortId } from '../voices/corpusFacts.ts';
import { mapInPieces } from '../voices/mapInPieces.ts';
import { type ModelRow, readReferenceRows } from '../voices/modelRows.ts';
import { createFragmentResolver, createGoldNames } from '../voices/names.ts';
import { type GoldSegment, readRecording } from '../voices/recording.ts';
import { oncePerSpan, type Span } from '../voices/spans.ts';
import { isPlaceholder, isSelfLabelled } from '../voices/verdicts.ts';
import { requireEmbedder } from '../voices/voiceOpinions.ts';
import { type GroupRow, type Judges, nameByVotes, type VoiceGroup } from '../voices/voiceVotes.ts';
import { BOOT_SEED } from '../voices/windowBootstrap.ts';

/**
 * Index of the audio channel that the voices are taken from; the other channel isn't embedded.
 */
const FAR = 0;

await runCommand({
  path: import.meta.filename,
  about: `Can the names that the model gives to single lines name a meeting's voices, if each counts as a
vote? Replays the reference recording and writes model_majority.json.`,
  flags: {},
  failure: '[modelMajority]',
  async run() {
    const facts = await readCorpusFacts();
    const { referenceBundle } = facts;
    const { audio, gold, startMs } = await readRecording(referenceBundle);
    // A recording with one channel has no separate far side to take the voices from, so its voices
    // would be mixed with the engineer's.
    if (audio.channels < 2) {
      throw new Error(`the recording must be stereo, but it has ${audio.channels} channel`);
    }
    const lines = linesOf(await readReferenceRows(replayFolder('run'), startMs));
    const embedder = requireEmbedder(
      'no TitaNet model — resources/models/nemo_en_titanet_large.onnx',
    );
    const out = replayFolder('mm');
    assertWritableFolder(out);
    // Sorted as numbers, since the default order compares text and would put 10 before 2.
    const reps = [...new Set(lines.map(({ rep }) => rep))].toSorted((a, b) => a - b);
    const windows = new Set(lines.map(({ k }) => k)).size;
    const seconds = wavSeconds(audio);
    console.log(`# model-majority pre-flight — ${shortId(referenceBundle)}
# utterances ${lines.length} (reps ${reps.join(',')}), windows ${windows}, gold segs ${gold.length}
# audio ${seconds.toFixed(1)}s @${audio.sampleRate}Hz x${audio.channels}, far=ch${FAR}
# ENROLMENT_MIN_SECONDS=${ENROLMENT_MIN_SECONDS} MIN_PRIOR_SPAN_SECONDS=${MIN_PRIOR_SPAN_SECONDS}
`);

    // Grouping uses all of these lines, even those without a usable name: they still add speech to
    // a voice.
    const others = lines.filter(({ isSelf, isRejected }) => !isSelf && !isRejected);
    const nameOf = createGoldNames(facts);
    const judges: Judges = {
      voters: others.filter(({ speaker }) => speaker !== '' && !isPlaceholder(speaker)),
      gold,
      canon: createFragmentResolver(facts),
      nameOf,
    };
    // Shared by the groupings of all repetitions, so a span that returns in another one isn't
    // embedded again.
    const embed = oncePerSpan((span) => embedWhole(audio, span, embedder));
    const groupsOf = (wanted: number) =>
      groupByVoice(
        others.filter(({ rep }) => rep === wanted),
        embed,
      );
    const reportShipped = (rep: number, groups: readonly VoiceGroup[]) =>
      report(
        `ARM A · SHIPPED MeetingVoices (grouping from rep ${rep})`,
        nameByVotes(groups, judges),
      );
    const first = await groupsOf(1);
    const armA = reportShipped(1, first);
    // Uses the same groups as the first arm with the votes dealt out at random, to show what
    // chance alone would give. The fixed seed makes the result repeatable.
    const armC = report(
      'ARM C · SCRAMBLE control (votes reassigned at random)',
      nameByVotes(first, judges, BOOT_SEED),
    );
    // The second and third groupings show whether the outcome hangs on which repetition the voices
    // were built from.
    const second = reportShipped(2, await groupsOf(2));
    const third = reportShipped(3, await groupsOf(3));
    const armB = report(
      'ARM B · ORACLE grouping (gold clusters — the upper bound)',
      nameByVotes(groupByGold(gold, nameOf), judges),
    );
    console.log('\n\n## PRE-REGISTERED KILL CRITERION (H1/H2)\n');
    // Only these two arms are judged. The control and the other repetitions are reported and
    // saved, but have no part in the criterion.
    printKilled('A · SHIPPED', armA);
    printKilled('B · ORACLE', armB);
    const path = join(out, 'model_majority.json');
    await writeJsonFile(path, { armA, armC, armA_rep2: second, armA_rep3: third, armB }, 1);
    console.log(`\nrows -> ${path}`);
  },
});

/**
 * Flattens the rows into single lines. Utterances and spans are matched by index, and an utterance
 * without a span is dropped because there is no audio to tie it to.
 */
function linesOf(rows: readonly ModelRow[]) {
  return rows.flatMap(({ k, rep, selfName, utterances, spans }) =>
    utterances.flatMap((utterance, index) => {
      const span = spans[index];
      if (!span) return [];
      const isRejected = Boolean(utterance.speakerRejected);
      const isSelf = isSelfLabelled(utterance, selfName);
      return [{ k, rep, ...span, speaker: utterance.speaker.trim(), isSelf, isRejected }];
    }),
  );
}

function embedWhole(
  audio: PcmAudio,
  { a, b }: Span,
  embedder: ReturnType<typeof requireEmbedder>,
): Float32Array | null {
  // Spans are in milliseconds and extractChannel takes seconds: a span from 1500 to 4000 is cut
  // from 1.5 to 4.
  return embedder.embed(extractChannel(audio, FAR, a / 1000, b / 1000), audio.sampleRate);
}

/** Returns the groups that the live path would make of the lines. */
async function groupByVoice(
  lines: readonly Span[],
  embed: (span: Span) => Float32Array | null,
): Promise<VoiceGroup[]> {
  // A new set of voices for each call, so one repetition's groups don't influence another's.
  const voices = createMeetingVoices();
  // Voices are built up line by line, so the lines go in by start time, as they would in a live
  // meeting. Another order could give other groups.
  const inOrder = lines.toSorted((one, other) => one.a - other.a);
  const joined = await mapInPieces(inOrder, 'lines', ({ a, b }) => {
    const seconds = (b - a) / 1000;
    // A line below the minimum length isn't embedded at all. Such a line, or one for which the
    // embedder returns null, joins no group and its span is missing from the result.
    const vec = seconds < MIN_PRIOR_SPAN_SECONDS ? null : embed({ a, b });
    if (!vec) return [];
    const times = { startMs: Math.round(a), endMs: Math.round(b) };
    // The id that comes back tells which voice the line joined. It is kept with the unrounded
    // span, so that the spans of each voice can be gathered afterwards.
    return [{ id: voices.add({ vec, seconds, ...times }).id, span: { a, b } }];
  });
  return voices
    .list()
    .toSorted((one, other) => one.id - other.id)
    .map(({ id, seconds }) => {
      const spans = joined.filter((line) => line.id === id).map(({ span }) => span);
      return { id, seconds, spans };
    });
}

/** Returns a group for each person, according to the manual labels. */
function groupByGold(
  gold: readonly GoldSegment[],
  nameOf: (label: string) => string,
): VoiceGroup[] {
  // Grouped by resolved name and not by raw label, so two labels that resolve to one name form a
  // single group.
  const names = [...new Set(gold.map(({ speaker }) => nameOf(speaker)))];
  return names.map((name, id) => {
    const segments = gold.filter(({ speaker }) => nameOf(speaker) === name);
    return {
      id,
      seconds: segments.reduce((sum, { start, end }) => sum + end - start, 0),
      spans: segments.map(({ start, end }) => ({ a: start * 1000, b: end * 1000 })),
    };
  });
}

/**
 * Prints a table of the groups and hands the rows back unchanged, so that a caller can print and
 * keep them in one step.
 */
function report(label: string, rows: readonly GroupRow[]): readonly GroupRow[] {
  const print = (...cells: readonly string[]) => {
    const [id = '', secs = '', votes = '', plurality = '', margin = '', gold = '', ms = ''] = cells;
    console.log(
      `${id.padStart(3)} ${secs.padStart(7)} ${votes.padStart(6)} ${plurality.padEnd(18)} ${margin.padStart(6)} ${gold.padEnd(18)} ${ms.padStart(7)}  ${cells[7]}`,
    );
  };
  console.log(`\n## ${label}`);
  print('cl', 'secs', 'votes', 'plurality', 'margin', 'gold', 'goldMs', 'verdict');
  for (const row of rows) {
    const { id, secs, votes, plurality, margin, gold, goldMs, verdict, enrollable } = row;
    print(
      String(id),
      secs.toFixed(1),
      String(votes),
      plurality ?? '—',
      plurality === null ? '—' : margin.toFixed(2),
      gold ?? '—',
      goldMs.toFixed(0),
      `${verdict}${enrollable ? '  [ENROLLABLE]' : ''}`,
    );
    // The votes are spelled out just for the groups that matter to the verdict: those that could
    // be enrolled and those that were named wrongly.
    if (!enrollable && verdict !== 'WRONG') continue;
    const survival =
      row.pSurvive === null
        ? ''
        : `   P(plurality still correct | resampled windows) = ${row.pSurvive.toFixed(3)}`;
    console.log(`           votes: ${row.dist}${survival}`);
  }
  return rows;
}

/** Prints whether a grouping fails. A single voice that would be taught a wrong name is enough. */
function printKilled(arm: string, rows: readonly GroupRow[]): void {
  // Both conditions are needed. A wrong name on a group that can't be enrolled is shown in the
  // table but doesn't fail the arm.
  const killed = rows.filter(({ verdict, enrollable }) => verdict === 'WRONG' && enrollable);
  if (killed.length === 0) {
    console.log(`  ${arm}: no enrollable cluster has a wrong plurality — PASSES`);
    return;
  }
  console.log(`  ${arm}: KILLED`);
  for (const { id, secs, plurality, gold } of killed) {
    console.log(`      cl${id} ${secs.toFixed(1)}s said=${plurality} gold=${gold}`);
  }
}
