/*
 * Scores recorded meetings in two ways: whether cards were repeated aloud, and which questions
 * detection missed. It checks the options, looks for the user's card store, reads the cards and
 * passes them with the recording folders to scoreRecorded. The report is written to the analysis
 * folder of the corpus and also printed, as text or as JSON.
 */
import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';

import {
  interactionsDir,
  kelvoCorpusRoot,
  liveCapturesDir,
} from '../../data/recording/corpusRoot.ts';
import { asMeetingId, asUserId, type MeetingId } from '../../shared/ids.ts';
import { defaultUserDataFolder } from '../../shell/userDataFolder.ts';
import { readCards } from '../scorers/recordedInputs.ts';
import { renderScorers, scoreRecorded } from '../scorers/scorers.ts';
import { resolveStore } from '../sources/memoryTarget.ts';
import { readNumber, runCommand } from '../toolkit/commandLine.ts';
import { newReportFile } from '../toolkit/reportFile.ts';

await runCommand({
  path: import.meta.filename,
  about: `Were the cards of recorded meetings useful, and what did detection miss? Counts the cards that the
engineer repeated aloud, and the questions about things that the meeting had already discussed.`,
  flags: {
    user: { value: 'ID', help: 'whose cards to score (the first user’s)' },
    userdata: { value: 'FOLDER', help: 'the data folder (Kelvo’s own)' },
    meeting: { value: 'ID', help: 'only this meeting' },
    'window-ms': {
      value: 'NUMBER',
      help: 'how long after a card a repetition counts, in ms (60000)',
    },
    'json-only': { help: 'print only the report' },
  },
  failure: '[S6] failed:',
  async run({ user, userdata, meeting, 'window-ms': windowOption, 'json-only': isJsonOnly }) {
    // The default applies only if the option is absent. A value that is no number, such as "soon",
    // becomes undefined and is refused below, so a typing error can't silently score with 60
    // seconds.
    const windowMs = windowOption === undefined ? 60_000 : readNumber(windowOption);
    if (windowMs === undefined || windowMs <= 0) {
      throw new Error(`--window-ms must be a number above 0, not "${windowOption}"`);
    }
    if (userdata && !existsSync(userdata)) throw new Error(`there is no folder ${userdata}`);
    const defaultFolder = defaultUserDataFolder(process.env);
    // Without --userdata a second folder next to the default one is searched too. A folder that
    // was named explicitly is the only one searched.
    const folders = userdata
      ? [userdata]
      : [defaultFolder, join(dirname(defaultFolder), 'KELVO Desktop')];
    const store = resolveStore(folders, asUserId(user));
    // A user who was asked for must have a store. Without --user a missing store is accepted: the
    // cards stay empty and the questions are still scored.
    if (user && !store) throw new Error(`user "${user}" has no memory in ${folders.join(', ')}`);
    // Progress lines are dropped with --json-only, because stdout must then hold one JSON value
    // and nothing else.
    const print = (text: string) => isJsonOnly || console.log(text);

    const cards = store ? await readCards(store) : new Map<MeetingId, never>();
    print(
      store
        ? `[S6] store: ${store.userId} (${store.db}) — ${cards.size} meetings with cards`
        : '[S6] no store.db found — spoke-it-aloud will report 0 (needs surfaced cards)',
    );
    const corpusRoot = kelvoCorpusRoot();
    const report = await scoreRecorded({
      corpusRoot,
      capturesDir: liveCapturesDir(),
      interactionsDir: interactionsDir(),
      cards,
      meetingId: asMeetingId(meeting),
      windowMs,
    });
    // The file is created only after the scoring has succeeded, so a failed run leaves no report
    // behind.
    const file = newReportFile(join(corpusRoot, 'analysis'), `scorers-${Date.now()}`);
    await file.write(report);
    if (isJsonOnly) process.stdout.write(JSON.stringify(report));
    else console.log(`${renderScorers(report)}\n[S6] artifact → ${file.path}`);
  },
});
