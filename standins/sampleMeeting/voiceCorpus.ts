/*
 * Builds a set of recorded meetings from the one sample recording, with matching audio,
 * transcripts, reference labels and model output. For each meeting, linesOf chooses the lines, and
 * everything else is derived from them, so the files agree with each other. Mistakes are put in
 * only by claimOf, following fixed rules, so every run writes the same claims. Times count from
 * the start of the meeting, except in the model's utterances, which use clock time.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';

import { readWav } from '../../src/agent/asr/audio/wav.ts';
import { writeSpeakerModel } from '../../src/agent/speaker/testSpeakerModel.ts';
import { corpusPaths, writeMeta } from '../../src/data/recording/corpusBundle.ts';
import { encodeWav, type PcmAudio } from '../../src/shared/encodeWav.ts';
import { measureOnsets } from './onsetInstrument.ts';
import { readRecording } from './recording.ts';
import { MEETING_SECONDS, SCRIPT, type ScriptLine } from './script.ts';

/** Nobody recorded who speaks in the first two. */
export const VOICE_CORPUS = [
  'mtg-20260803-090000-0a01',
  'mtg-20260804-090000-0a02',
  'mtg-20260805-090000-0a03',
  'mtg-20260806-090000-0a04',
  'mtg-20260807-090000-0a05',
] as const;
/**
 * The number of meetings at the start of the list without labels. The reference has to come after
 * them, because its files are written only for labelled meetings.
 */
const UNLABELLED = 2;
export const REFERENCE = VOICE_CORPUS[4];

/**
 * Each meeting contains the sample meeting twice, because once is too short to learn Callum's voice.
 */
const PASSES = 2;
const WINDOW_MS = 20_000;
const REPETITIONS = [1, 2, 3];

/** Writes recorded meetings with everything that the replays of voices read, and a speaker model. */
export async function writeVoiceCorpus(root: string): Promise<{ modelPath: string }> {
  // Creates the folders first, so the files can be written in any order. Paths are relative to the
  // root.
  const write = async (path: string, content: string | Buffer) => {
    await mkdir(dirname(join(root, path)), { recursive: true });
    await writeFile(join(root, path), content);
  };
  const recording = readWav(await readRecording());
  if (!recording) throw new Error('The sample recording is gone');
  for (const [number, bundle] of VOICE_CORPUS.entries()) {
    const lines = linesOf(number);
    const audio = audioOf(recording, lines);
    // Months count from zero, so 7 is August. The first meeting starts on 3 August at 9:00 UTC,
    // which matches the date in its name.
    const startMs = Date.UTC(2026, 7, 3 + number, 9);
    const folder = corpusPaths(bundle, 'bakeoff-corpus').dir;
    await write(join(folder, 'audio.wav'), encodeWav(audio));
    await writeMeta(
      {
        meetingId: bundle,
        userId: 'sample',
        capturedAtIso: new Date(startMs).toISOString(),
        durationMs: PASSES * MEETING_SECONDS * 1000,
        paceBucket: 'medium',
        meetingType: 'sample',
      },
      join(root, 'bakeoff-corpus'),
    );
    const transcript = lines.map(({ speaker, channel, from, text }) => {
      return {
        tsMs: from * 1000,
        channel,
        speaker: null,
        text,
        isFinal: true,
        speakerName: speaker,
      };
    });
    await write(join(folder, 'transcript.json'), JSON.stringify(transcript));
    // Meetings without labels get only the audio, the metadata and the transcript.
    if (number < UNLABELLED) continue;

    await write(join(folder, 'diarization.json'), JSON.stringify(diarizationOf(lines)));
    await write(join(folder, 'speaker_gold.json'), JSON.stringify(goldOf(lines)));
    const rows = REPETITIONS.map((rep) => rowsOf(lines, startMs, rep));
    const run = 'speaker-replay/run';
    // The reference gets one file per repetition, numbered from 1, and its measured onsets. Every
    // other labelled meeting has all its repetitions in one file.
    if (bundle === REFERENCE) {
      await write(`${run}/roster_plan2.json`, JSON.stringify(PLAN));
      for (const [index, some] of rows.entries()) {
        await write(`${run}/ring_frame_r${index + 1}.jsonl`, toLines(some));
      }
      const onsets = measureOnsets(audio, transcript);
      await write('speaker-replay/channelOracle.json', JSON.stringify(onsets));
    } else {
      await write(`${run}/corpus/plan_${bundle}.json`, JSON.stringify(PLAN));
      await write(`${run}/corpus/${bundle}.jsonl`, toLines(rows.flat()));
    }
  }
  await write('speaker-replay/corpus.json', JSON.stringify(FACTS, null, 2));
  const labels = VOICE_CORPUS.slice(UNLABELLED).map((bundle) => ({ bundle }));
  await write('speaker-replay/labels.json', JSON.stringify({ labels }));
  return { modelPath: writeSpeakerModel(join(root, 'speaker-replay', 'voices.onnx')) };
}

/**
 * The expected counts are fixed numbers, so they don't follow when the script or the rules in
 * linesOf, goldOf and claimOf change.
 */
const FACTS = {
  referenceBundle: REFERENCE,
  bundles: VOICE_CORPUS.slice(UNLABELLED),
  engineer: 'Mira',
  goldAliases: { Henrik: 'Henrik Dahl', Callum: 'Callum Reid', Mira: 'Mira Solberg' },
  nameFragments: [
    ['henrik', 'Henrik Dahl'],
    ['callum', 'Callum Reid'],
    ['mira', 'Mira Solberg'],
  ],
  people: {
    'Henrik Dahl': ['Henrik Dahl', 'Henrik'],
    'Callum Reid': ['Callum Reid', 'Callum', 'Callum R…'],
    'Mira Solberg': ['Mira Solberg', 'Mira'],
  },
  // Counted independently of the tools.
  expectedBaseline: { correct: 26, wrong: 8 },
};

/**
 * Two passes last 129.6 s, which makes seven windows. The last is shorter, from 120000 to 129600
 * ms.
 */
const PLAN = Array.from(
  { length: Math.ceil((PASSES * MEETING_SECONDS * 1000) / WINDOW_MS) },
  (_, k) => ({
    k,
    s: k * WINDOW_MS,
    e: Math.min((k + 1) * WINDOW_MS, PASSES * MEETING_SECONDS * 1000),
  }),
);

/** Leaves out different lines in each meeting, so that no two are the same. */
function linesOf(meeting: number): ScriptLine[] {
  const all = Array.from({ length: PASSES }, (_, pass) =>
    SCRIPT.map((line) => {
      // The second pass follows directly on the first: a line at 0.3 s is repeated at 65.1 s.
      const shift = pass * MEETING_SECONDS;
      return { ...line, from: line.from + shift, to: line.to + shift };
    }),
  ).flat();
  // The script has 13 lines, so the same line is missing from both passes. Meeting 0 loses indexes
  // 0 and 13, meeting 1 loses 10 and 23, and 24 lines remain in each.
  return all.filter((_, index) => (index + 3 * meeting) % 13 !== 0);
}

function audioOf(recording: PcmAudio, lines: readonly ScriptLine[]): PcmAudio {
  const { sampleRate, channels, samples: once } = recording;
  // Starts as silence and receives only the chosen lines, each in its speaker's channel, so a line
  // that was left out can't be heard either.
  const samples = new Int16Array(PASSES * once.length);
  for (const { channel, from, to } of lines) {
    const end = Math.round(to * sampleRate);
    for (let frame = Math.round(from * sampleRate); frame < end; frame += 1) {
      const at = frame * channels + channel;
      // The remainder takes the second pass from the same recording. This only fits while the
      // recording lasts exactly MEETING_SECONDS, by which linesOf shifts the lines.
      samples[at] = once[at % once.length] ?? 0;
    }
  }
  return { sampleRate, channels, samples };
}

function diarizationOf(lines: readonly ScriptLine[]) {
  // Covers the far end only, and says when somebody speaks but not who.
  const far = lines.filter(({ channel }) => channel === 0);
  return { channel: 0, segments: far.map(({ from, to }) => ({ start: from, end: to })) };
}

/** Short names. Some lines are left open. */
function goldOf(lines: readonly ScriptLine[]) {
  const times = ({ from, to }: ScriptLine) => ({ start: from, end: to });
  // The index counts the lines left in this meeting, so of 24 lines, those at 5, 13 and 21 are
  // open. They appear under `unresolved` with their times but no speaker.
  const isOpen = (_: ScriptLine, index: number) => index % 8 === 5;
  return {
    segments: lines
      .filter((line, index) => !isOpen(line, index))
      .map((line) => ({ ...times(line), speaker: line.speaker.split(' ')[0] })),
    unresolved: lines.filter(isOpen).map(times),
  };
}

/** What a speech model that sometimes confuses Callum and Henrik would say about each window. */
function rowsOf(lines: readonly ScriptLine[], startMs: number, rep: number) {
  // The speaker is claimed before the lines are filtered, so the index counts through the whole
  // meeting. The other way round, it would restart in each window and change the mistakes.
  const rows = PLAN.map(({ k, s, e }) => ({
    arm: 'A_asRun',
    frameMode: 'frame',
    k,
    rep,
    selfName: 'Mira Solberg',
    roster: ['Henrik Dahl', 'Callum Reid'],
    tileNames: k === 0 ? ['Callum R…'] : ['Henrik Dahl', 'Callum Reid'],
    utterances: lines
      .map((line, index) => ({ ...line, speaker: claimOf(line, index, rep) }))
      .filter(({ from }) => from * 1000 >= s && from * 1000 < e)
      .map(({ speaker, text, channel, from }) => {
        return { speaker, text, isZarn: channel === 1, tsMs: startMs + Math.round(from * 1000) };
      }),
  }));
  // Adds a copy of the first window under the other arm, so seven windows give eight rows.
  return [...rows, { ...rows[0], arm: 'B_noFrame' }];
}

/**
 * The engineer is always named correctly. For the far end, the unknown voice is checked before the
 * confusion: the line at index 1 is 'Other-1' in repetition 1 but has the two names swapped in 2
 * and 3. A far-end line at index 5 is swapped in all three.
 */
function claimOf({ speaker, channel }: ScriptLine, index: number, rep: number): string {
  if (channel === 1) return speaker;
  if (index % 9 === rep) return 'Other-1';
  if (index % 4 !== 1) return speaker;
  return speaker === 'Callum Reid' ? 'Henrik Dahl' : 'Callum Reid';
}

function toLines(rows: readonly unknown[]): string {
  return rows.map((row) => `${JSON.stringify(row)}\n`).join('');
}
