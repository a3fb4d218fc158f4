import { el, fill } from '../../../src/ui/elements.ts';
import { note as warn, reasonOf } from '../../../src/ui/messages.ts';
import { runTask } from '../../../src/ui/tasks.ts';
import { call } from '../bridge.ts';
import { openRoom, openSampleMeeting, openSharedMeeting } from '../capture/sources.ts';
import type { PlaceContext } from '../place.ts';
import type { Problem } from '../problems.ts';
import { SAMPLE_EVENT } from '../sampleWorld.ts';
import { startingSoon } from '../today/currentMeeting.ts';
import { choices } from '../ui.ts';
import { standinsInfo } from '../webApp.ts';
import { findListener, upcomingProblem } from './listener.ts';
import type { MeetingChoice } from './meetingRecorder.ts';

const RENEW_TITLE_MS = 10_000;
/** How often the form asks whether a problem is still there. Each answer may take a request to a vendor. */
const CHECK_AGAIN_MS = 60_000;

type Kind = 'shared' | 'room' | 'sample';

interface StartForm {
  readonly element: HTMLFormElement;
  /** Checks again what there is to choose from. */
  refresh(): Promise<void>;
  focus(): void;
}

/**
 * Electron captures the system's audio automatically. In a browser, the engineer has to choose what to
 * share.
 */
const asksWhatToShare = !navigator.userAgent.includes('Electron/');

/** Shown before a meeting: where the next meeting's audio comes from. */
export function createStartForm(
  context: PlaceContext,
  start: (choice: MeetingChoice) => Promise<void>,
): StartForm {
  const { bridge, account, day } = context;
  let kind: Kind = 'shared';
  /** What is chosen unless the engineer prefers another kind. */
  let usual: Kind = 'shared';
  let preferred: Kind | undefined;
  /** Prepared answers replace this vendor, and understand only the sample meeting. */
  let withoutKey: string | undefined;
  /** Why the meeting couldn't be transcribed, or would have no cards. */
  let problem: Problem | undefined;
  const title = el('h2');
  const kinds = el('div');
  const windows = el('select', { className: 'field', ariaLabel: 'What Kelvo may look at' });
  const look = el('label', { className: 'row', hidden: true }, 'Kelvo may look at', windows);
  const note = el('p', { className: 'quiet small', role: 'status' });
  const button = el('button', { className: 'button main' }, 'Start listening');

  const showTitle = (): void => {
    const next = startingSoon(day.state.meetings ?? [], Date.now());
    title.textContent = next ?? `Hello, ${account.name.split(' ')[0]}`;
  };
  day.listen(showTitle);

  const showNote = (): void => {
    if (problem !== undefined) {
      fill(
        note,
        el('span', { className: 'problem' }, `${problem.text} `),
        problem.isInSettings && el('a', { href: '#settings/models' }, 'Open Settings'),
      );
    } else if (withoutKey !== undefined) {
      fill(
        note,
        el(
          'span',
          { className: kind === 'sample' ? '' : 'problem' },
          `Without a key for ${withoutKey}, Kelvo only understands the sample meeting. `,
        ),
        el('a', { href: '#settings/models' }, 'Add your key'),
      );
    } else {
      fill(
        note,
        kind === 'shared' &&
          asksWhatToShare &&
          'Next, choose your entire screen and turn on its sound. ',
        'The first words appear after about half a minute.',
      );
    }
  };

  const listSources = async () => {
    const { enabled } = await call(bridge.screenCapture.get());
    return enabled ? await call(bridge.getSources()) : [];
  };

  /** Only an online meeting has a screen to capture, and not every system lists its windows. */
  const showWindows = async (): Promise<void> => {
    const sources = kind === 'shared' ? await listSources().catch(() => []) : [];
    const chosen = windows.value;
    const others = sources.filter(
      ({ id, name }) => id.startsWith('window:') && name !== document.title,
    );
    windows.replaceChildren(
      el('option', { value: '' }, 'the whole screen'),
      ...others.map(({ id, name }) => el('option', { value: id, selected: id === chosen }, name)),
    );
    look.hidden = others.length === 0;
  };

  const open = async (windowId: string | undefined) => {
    if (kind === 'sample') return openSampleMeeting('sample/meeting.wav', account.name);
    if (kind === 'room') return openRoom();
    const access = await call(bridge.getScreenRecordingAccess()).catch(() => 'granted');
    if (access === 'granted') return openSharedMeeting(bridge, windowId);
    await call(bridge.openScreenRecordingSettings());
    throw new Error(
      'In the settings that just opened, allow Kelvo to record the screen. Then restart Kelvo.',
    );
  };

  const element = el(
    'form',
    { className: 'start' },
    el('div', {}, title, el('p', { className: 'quiet' }, 'What should Kelvo listen to?')),
    kinds,
    el('div', { className: 'row' }, button, note),
    look,
  );
  element.addEventListener('submit', (event) => {
    event.preventDefault();
    const windowId = windows.value || undefined;
    // The next meeting is a real one again.
    if (kind === 'sample') preferred = undefined;
    void runTask(button, () =>
      start({
        open: () => open(windowId),
        ...(kind === 'sample' && { event: SAMPLE_EVENT }),
      }).catch((error: unknown) =>
        fill(note, el('span', { className: 'problem' }, reasonOf(error))),
      ),
    );
  });

  let checkedAt = 0;
  const checkAhead = async (): Promise<void> => {
    checkedAt = Date.now();
    const before = problem?.text;
    problem = await upcomingProblem(context);
    if (problem?.text !== before) showNote();
  };
  setInterval(() => {
    if (!element.checkVisibility()) return;
    showTitle();
    const isDue = Date.now() - checkedAt >= CHECK_AGAIN_MS;
    if (problem && isDue && document.hasFocus()) checkAhead().catch(warn);
  }, RENEW_TITLE_MS);
  addEventListener('online', () => {
    if (problem && element.checkVisibility()) checkAhead().catch(warn);
  });

  return {
    element,
    focus: () => element.querySelector<HTMLElement>('input:checked')?.focus(),
    async refresh() {
      // After a sample meeting, it would stay chosen until everything has answered.
      element.querySelector<HTMLElement>(`input[value=${preferred ?? usual}]`)?.click();
      const [info, listener] = await Promise.all([
        // A meeting can also start without a connection.
        standinsInfo().catch(() => undefined),
        findListener(context),
      ]);
      showTitle();
      withoutKey = info?.preparedVendors.find((vendor) => vendor === listener?.name);
      const isForSample = withoutKey !== undefined || info?.isUnattended;
      usual = info?.sampleMeeting && isForSample ? 'sample' : 'shared';
      kind = preferred ?? usual;
      kinds.replaceChildren(
        choices<Kind>(
          'What to listen to',
          [
            { value: 'shared', label: 'Online meeting', hint: 'you and the shared sound' },
            { value: 'room', label: 'In a room', hint: 'your microphone' },
            ...(info?.sampleMeeting
              ? [
                  {
                    value: 'sample' as const,
                    label: 'Sample meeting',
                    hint: 'a minute about an order service',
                  },
                ]
              : []),
          ],
          kind,
          async (value) => {
            kind = value;
            // Whoever only comes back to the sample wants a real meeting once there is a key.
            preferred = value === usual ? undefined : value;
            showNote();
            await showWindows();
          },
        ),
      );
      showNote();
      // A vendor may take a while to answer.
      checkAhead().catch(warn);
      await showWindows();
    },
  };
}
