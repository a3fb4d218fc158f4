/*
 * Hands the complete recordings one after another to enrolMeeting, all with the same store, so
 * that each meeting is met with the voices learnt from those before it. The arguments, the
 * recordings, the folder and the embedder are checked before the store is opened. Reports and
 * spans pile up during the teaching and are written and summed up only after teachStore has
 * finished.
 */
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';

import { corpusRoot } from '../../data/recording/corpusBundle.ts';
import { asMeetingId } from '../../shared/ids.ts';
import { writeJsonFile } from '../../shared/jsonFile.ts';
import { readList, runCommand } from '../toolkit/commandLine.ts';
import { assertWritableFolder } from '../toolkit/outputFolder.ts';
import { listRecordings } from '../voices/corpusFacts.ts';
import { enrolMeeting, type HeardSpan, type MeetingReport } from '../voices/enrolMeeting.ts';
import { writeEnrolmentAudit } from '../voices/enrolmentAudit.ts';
import { printMeeting, printSummary } from '../voices/enrolmentSummary.ts';
import { isComplete } from '../voices/recording.ts';
import { teachStore } from '../voices/scratchStore.ts';
import { requireEmbedder } from '../voices/voiceOpinions.ts';

const DEFAULT_OUT = './bakeoff-runs/enrolment-replay';
const DEFAULT_CLIPS = 24;

await runCommand({
  path: import.meta.filename,
  about: `Teaches a new store the voices of the recorded meetings, one meeting after another, and reports how
well it recognised them each time. Other replays use this store.`,
  flags: {
    root: { value: 'FOLDER', help: 'folder with the recordings' },
    out: {
      value: 'FOLDER',
      help: `folder for the store, the report and a page for checking by ear (${DEFAULT_OUT})`,
    },
    'hold-out': { value: 'IDS', help: 'recordings to leave out, separated by commas' },
    clips: { value: 'NUMBER', help: `number of clips on the page (${DEFAULT_CLIPS})` },
  },
  mayLackValues: true,
  failure: '[enrolmentReplay]',
  async run({ clips, ...more }) {
    const root = more.root || corpusRoot();
    const out = more.out || DEFAULT_OUT;
    const heldOut = readList(more['hold-out']).map(asMeetingId);
    const clipCount = Number(clips || DEFAULT_CLIPS);
    // The negated comparison also catches NaN, which a plain test for less than 0 would let
    // through. The text "0" is accepted, as it isn't empty and so doesn't fall back to the
    // default.
    if (!(clipCount >= 0)) throw new Error(`--clips must be a number, not "${clips}"`);
    const recorded = await listRecordings(root);
    // With a mistyped id, the recording would be learnt from and then measured.
    const unknownMeetings = heldOut.filter((id) => !recorded.includes(id));
    if (unknownMeetings.length > 0)
      throw new Error(`${root} has no recording ${unknownMeetings.join(', ')}`);
    const meetings = recorded.filter((id) => !heldOut.includes(id));
    // The incomplete recordings stay in meetings, so that the loop can name each one it skips.
    const complete = meetings.filter((id) => isComplete(id, root));
    if (complete.length === 0) throw new Error(`no recording in ${root} has labelled speakers`);
    assertWritableFolder(out);
    const embedder = requireEmbedder('No TitaNet embedder');
    // This creates the output folder too if it is missing. The mode lets only the owner in,
    // because the clips are people's voices.
    await mkdir(join(out, 'clips'), { recursive: true, mode: 0o700 });

    const reports: MeetingReport[] = [];
    const spans: HeardSpan[] = [];
    // The store is used only inside this callback; teachStore looks after it before and after.
    await teachStore(out, async (store) => {
      for (const meeting of meetings) {
        if (!complete.includes(meeting)) {
          console.log(`skip ${meeting} (incomplete bundle)`);
          continue;
        }
        // The number counts the meetings that were taught, not the recordings. If the second of
        // three is skipped, the third gets number 2.
        const heard = await enrolMeeting(meeting, reports.length + 1, { root, embedder, store });
        reports.push(heard.report);
        spans.push(...heard.spans);
        printMeeting(heard.report);
      }
    });
    await writeJsonFile(join(out, 'replay.json'), { reports });
    await writeEnrolmentAudit(spans, { out, root, clips: clipCount });
    printSummary(reports, spans);
  },
});
