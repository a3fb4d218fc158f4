/*
 * Starts the page and ties its parts together for one signed-in account. main finds the bridge and
 * the account; signIn then hands over the token, builds the recorder, cards, calendar and
 * summaries around one session, and shows the frame with them. The recorder and the summaries
 * refer to each other, so the order in which they are created matters. Once the frame is up,
 * further checks run without being awaited, and their failures are only noted. Signing out ends in
 * a reload, which starts again at main with nothing left in memory.
 */
import { ignoreMisplacedClicks } from '../../src/ui/doubleClicks.ts';
import { hideNeedlessFrames } from '../../src/ui/focusFrames.ts';
import { note, reasonOf, toast } from '../../src/ui/messages.ts';
import type { Account } from '../../standins/backEnd/accounts.ts';
import type { StandinsInfo } from '../server.ts';
import { call, type DesktopBridge, findBridge } from './bridge.ts';
import { prepareCapture, startCapture } from './capture/capture.ts';
import { openUnwrittenWindows } from './capture/unwrittenWindows.ts';
import { followMeetings } from './cards/followMeetings.ts';
import { createLiveCards } from './cards/liveCards.ts';
import { showFrame } from './frame.ts';
import { reportInterruption } from './live/interruption.ts';
import { createMeetingRecorder, type MeetingRecorder } from './live/meetingRecorder.ts';
import { reportRepair } from './memoryRepair.ts';
import { hideOwnAddresses } from './ownLinks.ts';
import { isPaired, unpair } from './phone/backEnd.ts';
import { PLACES } from './places/index.ts';
import { createProjectMemory } from './projectMemory.ts';
import { connectSampleWorld } from './sampleWorld.ts';
import { createSummaries } from './summaries.ts';
import { currentMeeting } from './today/currentMeeting.ts';
import { createDay } from './today/day.ts';
import { openTranscripts } from './transcripts.ts';
import { confirm } from './ui.ts';
import { printCards, printSummaries, printedTranscripts } from './unattended.ts';
import { standinsInfo } from './webApp.ts';
import { showFailure, showOutside, showSignIn } from './welcome.ts';

/**
 * Holds the account's id and nothing else. main looks it up in the current list of accounts, so an
 * id that is no longer there counts as signed out.
 */
const ACCOUNT_KEY = 'kelvo.account';
/**
 * How long signing out waits for the last words. Later ones are stored in the program's memory, but not
 * on this page.
 */
const LAST_WORDS_MS = 20_000;

async function main(): Promise<void> {
  const bridge = findBridge();
  if (!bridge) {
    showOutside();
    return;
  }
  const info = await standinsInfo();
  const { accounts, isUnattended } = info;
  const signedIn = accounts.find((each) => each.id === localStorage.getItem(ACCOUNT_KEY));
  // An unattended page has nobody to choose, so it takes the first account. If the list is empty,
  // the sign-in page is shown even then.
  const account = signedIn ?? (isUnattended ? accounts[0] : undefined);
  if (account) {
    await signIn(bridge, account, info);
    return;
  }
  showSignIn(accounts, (chosen) => {
    localStorage.setItem(ACCOUNT_KEY, chosen.id);
    // main has already returned when somebody chooses, so the catch on its call can't see this
    // failure.
    signIn(bridge, chosen, info).catch(showFailure);
  });
}

async function signIn(
  bridge: DesktopBridge,
  account: Account,
  { isUnattended, hasWorkTools, preparedVendors }: StandinsInfo,
): Promise<void> {
  // The program keeps the token only in memory, so every load sends it again.
  await call(bridge.setAuthToken(account.token)).catch((error: unknown) =>
    toast(reasonOf(error), 'error'),
  );
  const session = { bridge, account };
  const transcripts = await openTranscripts(account.id);
  const unwritten = openUnwrittenWindows(account.id);
  const cards = createLiveCards(session);
  const day = createDay(session);
  // recorder is only declared in the next statement, so it is passed as a function. Reading it
  // while createSummaries is still running would throw a ReferenceError.
  const summaries = createSummaries(session, transcripts, () => recorder);
  const recorder: MeetingRecorder = createMeetingRecorder({
    session,
    transcripts: isUnattended ? printedTranscripts(transcripts) : transcripts,
    unwritten,
    startCapture,
    surfacedTitles: () => cards.knownTopics,
    // Reads the day once. The returned function can then find the meeting for one moment after
    // another without reading again.
    async readCalendar() {
      const meetings = await day.read({ exceptFailed: true });
      return (atMs) => currentMeeting(meetings, atMs);
    },
    summaries,
  });
  // The first catch comes before close, so a recording that fails to stop is noted and the window
  // still closes.
  bridge.onClosing(() => {
    const close = () => call(bridge.closeWindow());
    recorder.stop().catch(note).then(close).catch(note);
  });
  addEventListener('online', () => void recorder.writeRest().catch(note));
  followMeetings(session, recorder, cards);
  if (isUnattended) {
    printCards(cards);
    printSummaries(session, summaries);
  }
  const signOut = async (): Promise<void> => {
    if (recorder.meeting) {
      const isSure = await confirm(
        'Kelvo is recording a meeting.',
        'Signing out ends the recording. Everything said so far is kept.',
        'Stop and sign out',
      );
      if (!isSure) return;
      await recorder.stop();
      toast('Finishing the transcript…');
      await Promise.race([
        recorder.written(),
        new Promise((done) => setTimeout(done, LAST_WORDS_MS)),
      ]);
    }
    await call(bridge.setAuthToken(''));
    // The next user may open the phone's page in this browser.
    if (isPaired()) await unpair();
    // This must happen before the reload, or main would find the id and sign the same account in
    // again.
    localStorage.removeItem(ACCOUNT_KEY);
    // The next user doesn't start in the middle of the settings, or with somebody else's meeting.
    history.replaceState(null, '', location.pathname);
    location.reload();
  };
  showFrame(PLACES, {
    ...session,
    transcripts,
    readProjectMemory: createProjectMemory(session),
    recorder,
    cards,
    day,
    summaries,
    isUnattended,
    signOut,
  });
  prepareCapture().catch(note);
  transcripts.stored.then(() => reportInterruption(unwritten, recorder)).catch(note);
  reportRepair(session).catch(note);
  if (!hasWorkTools) return;
  connectSampleWorld(session, transcripts, preparedVendors).then(
    (message) => message !== undefined && !isUnattended && toast(message),
    note,
  );
}

ignoreMisplacedClicks();
hideNeedlessFrames();
hideOwnAddresses();
main().catch(showFailure);
