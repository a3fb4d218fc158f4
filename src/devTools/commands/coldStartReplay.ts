/*
 * Replays older recordings in two stages that share one output folder. Both stages select
 * recordings the same way, hear their voices and ask the store who each voice is. The queue stage
 * saves clips of the unknown voices, queue.json and naming.html. The names given there come back
 * as names.json, which the enrol stage looks up voice by voice and teaches to the store while it
 * goes through the meetings, so an early name can help with a later voice.
 */
import { existsSync } from 'node:fs';
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import * as z from 'zod';

import type { VoiceprintStore } from '../../agent/speaker/voiceprintStore.ts';
import { corpusPaths, corpusRoot } from '../../data/recording/corpusBundle.ts';
import { roundTo } from '../../shared/figures.ts';
import { writeJsonFile } from '../../shared/jsonFile.ts';
import { shellWord } from '../../shared/shellWord.ts';
import { commandFor, runCommand } from '../toolkit/commandLine.ts';
import { assertWritableFolder } from '../toolkit/outputFolder.ts';
import { hearMeeting, writeVoiceClip } from '../voices/coldStart.ts';
import {
  listRecordings,
  readCorpusFacts,
  readCorpusFile,
  replayFolder,
  shortId,
} from '../voices/corpusFacts.ts';
import { teachName } from '../voices/enrolMeeting.ts';
import { readJsonFile } from '../voices/jsonFile.ts';
import { type QueuedVoice, renderNamingPage, voiceKey } from '../voices/namingPage.ts';
import { describePeople, REPLAY_USER, storeFileIn, teachStore } from '../voices/scratchStore.ts';
import { identifyVoice, requireEmbedder, isConfident } from '../voices/voiceOpinions.ts';

const DEFAULT_OUT = './bakeoff-runs/cold-start';

/**
 * Reads just the bundle ids; zod drops the other fields of an entry.
 */
const Labels = z.object({ labels: z.array(z.object({ bundle: z.string() })) });

/** The answer of a listener who doesn't know. */
const UNKNOWN = '?';

await runCommand({
  path: import.meta.filename,
  about: `Simulates a new user's first weeks, using recordings whose speakers aren't labelled. The first stage
writes a page on which you name the voices. The second stage teaches these names to a new store.`,
  flags: {
    root: { value: 'FOLDER', help: 'folder with the recordings' },
    out: { value: 'FOLDER', help: `folder for the store and the page (${DEFAULT_OUT})` },
    stage: { value: 'queue|enrol', help: 'the stage to run (queue)' },
    before: {
      value: 'ID',
      help: 'use only recordings from before this one (the reference recording)',
    },
    labels: {
      value: 'FILE',
      help: `list of labelled recordings, which are left out (${replayFolder('labels.json')})`,
    },
  },
  mayLackValues: true,
  failure: '[coldStartReplay]',
  async run(options) {
    // With ||, an option given as empty text falls back to its default, just like one that is
    // absent.
    const root = options.root || corpusRoot();
    const out = options.out || DEFAULT_OUT;
    const stage = options.stage || 'queue';
    if (stage !== 'queue' && stage !== 'enrol') throw new Error(`there is no stage "${stage}"`);
    // Read ahead of the slow work, so that the enrol stage without names ends before a recording
    // is opened.
    const names = await readNames(out);
    if (stage === 'enrol' && names.size === 0) {
      throw new Error(`No ${join(out, 'names.json')} — fill in naming.html first.`);
    }
    const before = options.before || (await readCorpusFacts()).referenceBundle;
    const { labels } = await readCorpusFile(
      options.labels || replayFolder('labels.json'),
      Labels,
      'lists the recordings with labelled speakers: {"labels": []} if there are none',
    );
    const labelled = new Set(labels.map(({ bundle }) => bundle));
    // Ids are compared as text, so "before" means earlier in time as far as the ids sort by time.
    // The comparison is strict, which leaves out the reference recording itself. Recordings
    // without a sound file are dropped here too.
    const meetings = (await listRecordings(root)).filter(
      (id) => id < before && !labelled.has(id) && existsSync(corpusPaths(id, root).audioWav),
    );
    if (meetings.length === 0) {
      throw new Error(`${root} has no unlabelled recordings from before ${before}`);
    }
    // Comes before the embedder is needed and before anything is written, so an unsuitable folder
    // costs no listening time.
    assertWritableFolder(out);
    const embedder = requireEmbedder('no TitaNet embedder');
    // The clips are people's voices, so a newly made folder is open to its owner alone. A folder
    // that exists already keeps its permissions.
    await mkdir(join(out, 'clips'), { recursive: true, mode: 0o700 });
    console.log(`${meetings.length} unlabelled bundles before ${shortId(before)}`);

    const queue: QueuedVoice[] = [];
    await teachStore(out, async (store) => {
      for (const meeting of meetings) {
        const heard = await hearMeeting(meeting, root, embedder);
        // A string in place of voices is the reason why this meeting can't be used; the replay
        // goes on with the next one.
        if (typeof heard === 'string') {
          console.log(`  skip ${meeting} (${heard})`);
          continue;
        }
        const counts = { known: 0, asked: 0 };
        for (const voice of heard.voices) {
          const { id: cluster, centroid: vec, seconds, samples } = voice;
          const opinion = identifyVoice(store, vec);
          // A doubtful opinion doesn't make the voice known, but the queue stage still shows its
          // name and score as a guess.
          const known = isConfident(opinion) ? opinion?.name : undefined;
          if (stage === 'enrol') {
            // A confident match in the store takes precedence over names.json. The key is made of
            // meeting and cluster, so answers fit only if this stage finds the same clusters as
            // the queue stage did.
            const name = known ?? names.get(voiceKey(meeting, cluster));
            // A voice without an answer, or answered with "?", is neither taught nor counted. Of
            // four voices with one known, two named and one "?", the outcome reads "extended 1,
            // named 2".
            if (!name || name === UNKNOWN) continue;
            teachName(store, { name, meetingId: meeting, vec, seconds });
          } else if (!known) {
            // The clip's number is the queue's length before this voice is added, so it equals the
            // voice's index: 0 for the first. Handling voices at the same time could give two
            // clips one number.
            queue.push({
              meeting,
              cluster,
              seconds: roundTo(seconds, 1),
              turns: samples.length,
              clip: await writeVoiceClip(out, queue.length, heard.audio, voice),
              guess: opinion?.name ?? null,
              guessCos: opinion ? roundTo(opinion.cos, 3) : null,
            });
          }
          counts[known ? 'known' : 'asked'] += 1;
        }
        const outcome =
          stage === 'enrol'
            ? `extended ${counts.known}, named ${counts.asked}`
            : `already known ${counts.known}, TO NAME ${counts.asked}`;
        console.log(
          `  ${meeting}  turns ${heard.turns}  voices>=21.5s ${heard.voices.length}  ${outcome}`,
        );
      }
      // Printed inside the callback, where the store is at hand.
      if (stage === 'enrol') printPeople(store);
    });
    if (stage === 'enrol') {
      // Prints the follow-up command ready to paste. The root is repeated only if it was typed,
      // since otherwise the next tool can fall back to its own default.
      const next = commandFor(join(import.meta.dirname, 'hedgeReplay.ts'));
      const sameRoot = options.root ? ` --root ${shellWord(root)}` : '';
      console.log(
        `\nnow:  ${next} --store ${shellWord(storeFileIn(out))} --out ${shellWord(out)}${sameRoot}`,
      );
      return;
    }
    // Written after the last recording, so a failure midway leaves an earlier queue and page as
    // they were, though new clips may exist by then.
    await writeJsonFile(join(out, 'queue.json'), queue);
    await writeFile(join(out, 'naming.html'), renderNamingPage(queue));
    console.log(`
⭐ ${queue.length} voices need a name. Open ${join(out, 'naming.html')},
   name what you can, download names.json into ${out}, then re-run with --stage enrol.
   This stage enrols nobody, so "already known" is 0 by construction:
   the store stays empty until the second stage has run.`);
  },
});

/**
 * Reads the listener's answers, from voice key to name. A missing file gives an empty map, which
 * is normal before the queue stage; run turns it into an error for the enrol stage.
 */
async function readNames(out: string): Promise<Map<string, string>> {
  const path = join(out, 'names.json');
  if (!existsSync(path)) return new Map();
  return new Map(Object.entries(await readJsonFile(path, z.record(z.string(), z.string()))));
}

/**
 * Shows the result of the teaching: the people in the store, and the names that still wait for
 * confirmation.
 */
function printPeople(store: VoiceprintStore): void {
  const pending = store.pendingConfirmations(REPLAY_USER).map(({ name }) => name);
  console.log(`
enrolled: ${describePeople(store) || '(none)'}
pending : ${pending.join(', ') || '(none)'}`);
}
