import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';

import type { VoiceIdentity } from '../../agent/asr/types.ts';
import type { SpeakerEmbedder } from '../../agent/speaker/speakerEmbedder.ts';
import { corpusRoot } from '../../data/recording/corpusBundle.ts';
import { shellWord } from '../../shared/shellWord.ts';
import { commandFor } from '../toolkit/commandLine.ts';
import { assertWritableFolder } from '../toolkit/outputFolder.ts';
import { type CorpusFacts, listRecordings, readCorpusFacts, replayFolder } from './corpusFacts.ts';
import { goldNameOf, type ScoredSpan } from './goldJoin.ts';
import { type ModelRow, readReferenceRows } from './modelRows.ts';
import { createFragmentResolver, createGoldNames, type NameResolver } from './names.ts';
import { readRecording, type Recording } from './recording.ts';
import {
  describePeople,
  isTaughtBy,
  openTaughtStore,
  REPLAY_USER,
  type ScratchStore,
  warnIfTaughtBy,
} from './scratchStore.ts';
import { oncePerSpan, type Span } from './spans.ts';
import { embedSpan, identifyVoice, requireEmbedder, isConfident } from './voiceOpinions.ts';

/**
 * The folder for the store that all replays of the reference recording share, and for their reports.
 */
export const REPLAY_OUT = './bakeoff-runs/hedge-replay';
export const REPLAY_STORE = `${REPLAY_OUT}/kelvo-new.db`;

export const REPLAY_FLAGS = {
  root: { value: 'FOLDER', help: 'folder with the recordings' },
  run: { value: 'FOLDER', help: 'the recorded model output' },
  store: { value: 'FILE', help: `the known voices, from enrolmentReplay (${REPLAY_STORE})` },
  out: { value: 'FOLDER', help: `an existing folder for the report (${REPLAY_OUT})` },
} as const;

type Options = Partial<Record<keyof typeof REPLAY_FLAGS, string | undefined>>;

/** The reference recording, with everything that a replay of its model output needs. */
export interface ReferenceReplay {
  readonly facts: CorpusFacts;
  readonly out: string;
  readonly recording: Recording;
  readonly rows: readonly ModelRow[];
  readonly embedder: SpeakerEmbedder;
  readonly store: ScratchStore;
  readonly canon: NameResolver;
  /** How many other meetings the known voices come from. */
  readonly otherMeetings: number;
  /** Returns who speaks in a line's span, according to the known voices. */
  opinionOf(span: Span): VoiceIdentity | null;
  goldOf(span: ScoredSpan): string | undefined;
}

/** Checks everything that the replay needs, so that a long run doesn't fail at the end. */
export async function openReference(
  options: Options,
  createEmbedder: () => SpeakerEmbedder = requireEmbedder,
): Promise<ReferenceReplay> {
  const facts = await readCorpusFacts();
  const { referenceBundle } = facts;
  const root = options.root || corpusRoot();
  const out = options.out || REPLAY_OUT;
  const storePath = options.store || REPLAY_STORE;
  if (!existsSync(storePath)) {
    throw new Error(
      `No store at ${storePath} — run enrolmentReplay with --hold-out ${referenceBundle} first.\n${enrolmentCommand(root, storePath, referenceBundle)}`,
    );
  }
  if (!existsSync(out)) throw new Error(`There is no folder ${out} for the report`);
  assertWritableFolder(out);
  const store = openTaughtStore(storePath);
  console.log(`store: ${store.listPeople(REPLAY_USER).length} enrolled — ${describePeople(store)}`);
  warnIfTaughtBy(store, referenceBundle);
  const embedder = createEmbedder();
  const recording = await readRecording(referenceBundle, root);
  const rows = await readReferenceRows(options.run || replayFolder('run'), recording.startMs);
  const others = (await listRecordings(root)).filter((id) => id !== referenceBundle);
  const nameOf = createGoldNames(facts);
  return {
    facts,
    out,
    recording,
    rows,
    embedder,
    store,
    canon: createFragmentResolver(facts),
    otherMeetings: others.filter((id) => isTaughtBy(store, id)).length,
    opinionOf: oncePerSpan((span) => identifyVoice(store, embedSpan(recording, span, embedder))),
    goldOf: (span) => goldNameOf(recording.gold, span, nameOf),
  };
}

function enrolmentCommand(root: string, storePath: string, heldOut: string): string {
  const tool = join(import.meta.dirname, '../commands/enrolmentReplay.ts');
  return `  ${commandFor(tool)} --root ${shellWord(root)} --hold-out ${heldOut} --out ${shellWord(dirname(storePath))}`;
}

export function printAudio({ audio, far }: Recording): void {
  console.log(`audio: ${audio.channels}ch @ ${audio.sampleRate}Hz, far-end channel ${far}`);
}

/** Returns for how many utterances a known voice was sure, and for how many it wasn't. */
export function countFired(opinions: readonly (VoiceIdentity | null)[]): {
  fired: number;
  silent: number;
} {
  const fired = opinions.filter(isConfident).length;
  return { fired, silent: opinions.length - fired };
}

/**
 * Returns whether labels and model output are joined in the same way as by the reference scorer. If
 * they aren't, the process ends with status 2, and no figure may be shown.
 */
export function isBaselineReproduced(
  { expectedBaseline: { correct, wrong } }: CorpusFacts,
  counted: { readonly correct: number; readonly wrong: number },
  complaint = `the gold join does not reproduce the reference scorer (expected correct ${correct} / wrong ${wrong}). Every number this harness would print is void.`,
): boolean {
  if (counted.correct === correct && counted.wrong === wrong) {
    console.log(
      '   ✓ matches the reference scorer’s counts in corpus.json — the gold join is the canonical one',
    );
    return true;
  }
  console.error(`\n⛔ ABORT — ${complaint}`);
  process.exitCode = 2;
  return false;
}
