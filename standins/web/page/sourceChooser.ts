/*
 * Lets the engineer choose what the next meeting is heard from, and opens that source on request.
 * The chosen kind is shared state: `refresh` may preset it, the choices change it, and both `open`
 * and `meetingWindow` go by it. Each change of kind also rebuilds the list of windows, which is
 * offered for online meetings only. The choices are empty until `refresh` has run.
 */
import { call } from './bridge.ts';
import {
  type MeetingSource,
  openRoom,
  openSampleMeeting,
  openSharedMeeting,
} from './capture/sources.ts';
import type { PanelContext } from './panel.ts';
import { choices, el } from './ui.ts';
import { standinsInfo } from './webApp.ts';

type Kind = 'shared' | 'room' | 'sample';

export interface SourceChooser {
  readonly element: HTMLElement;
  /** Looks again at what there is to choose from. */
  refresh(): Promise<void>;
  /** Opens what is chosen; the engineer may be asked for permission. */
  open(): Promise<MeetingSource>;
  /** The window that Kelvo may look at, or none for the whole screen. */
  meetingWindow(): string | undefined;
}

/** Where the next meeting's sound comes from. */
export function createSourceChooser({ bridge, account }: PanelContext): SourceChooser {
  let kind: Kind = 'shared';
  const kinds = el('div');
  const windows = el('select', { ariaLabel: 'What Kelvo may look at' });
  const look = el('label', { className: 'row quiet', hidden: true }, 'Kelvo may look at', windows);
  const prepared = el(
    'p',
    { className: 'quiet', hidden: true },
    el('strong', {}, 'Prepared answers: '),
    'without a key, Kelvo understands the sample meeting only. ',
    el('a', { href: '#settings' }, 'Set a key'),
    ' and start Kelvo again.',
  );

  /** Only an online meeting has a picture, and not every system tells its windows. */
  const showWindows = async (): Promise<void> => {
    // For another kind, or when the call fails, the list is empty. That hides the row and leaves
    // the whole screen as the only option.
    const sources = kind === 'shared' ? await call(bridge.getSources()).catch(() => []) : [];
    // Must be read before the options are replaced, as the choice goes with them. If that window
    // has closed meanwhile, no option matches and the select falls back to the whole screen.
    const chosen = windows.value;
    const open = sources.filter((source) => source.id.startsWith('window:'));
    windows.replaceChildren(
      el('option', { value: '' }, 'the whole screen'),
      ...open.map(({ id, name }) => el('option', { value: id, selected: id === chosen }, name)),
    );
    look.hidden = open.length === 0;
  };

  return {
    element: el(
      'div',
      { className: 'source' },
      el('div', { className: 'setup' }, kinds, look),
      prepared,
    ),
    async refresh() {
      // If the provider can't be read, it counts as not chosen, which makes Google the listener
      // below. A failure of `standinsInfo` isn't caught and ends the refresh.
      const [info, { provider }] = await Promise.all([
        standinsInfo(),
        call(bridge.provider.get()).catch(() => ({ provider: null })),
      ]);
      // Speech goes to Google unless the engineer has chosen OpenAI.
      const listener = provider === 'openai' ? 'OpenAI' : 'Google';
      prepared.hidden = !info.preparedVendors.includes(listener);
      // The sample is preselected when only prepared answers are to be had or nobody is there to
      // choose. This happens at each refresh, so it then replaces an earlier choice; otherwise the
      // choice stays.
      if (info.sampleMeeting && (!prepared.hidden || info.isUnattended)) kind = 'sample';
      kinds.replaceChildren(
        choices<Kind>(
          'What to listen to',
          [
            { value: 'shared', label: 'Online meeting', hint: 'you and the shared sound' },
            { value: 'room', label: 'In a room', hint: 'your microphone' },
            ...(info.sampleMeeting
              ? [{ value: 'sample' as const, label: 'Sample meeting', hint: 'a short recording' }]
              : []),
          ],
          kind,
          (value) => {
            kind = value;
            return showWindows();
          },
        ),
      );
      await showWindows();
    },
    async open() {
      if (kind === 'sample') return openSampleMeeting('/sample/meeting.wav', account.name);
      if (kind === 'room') return openRoom();
      // If the program can't tell about access, sharing is tried anyway. Any answer but 'granted'
      // opens the system's settings and ends in an error, so the caller gets no source and has to
      // start again.
      const access = await call(bridge.getScreenRecordingAccess()).catch(() => 'granted');
      if (access === 'granted') return openSharedMeeting(bridge);
      await call(bridge.openScreenRecordingSettings());
      throw new Error(
        'Allow Kelvo to record the screen in the settings that opened, then start it again.',
      );
    },
    // The empty value is the option for the whole screen. The kind is checked too, so that a
    // window never counts for a room or the sample.
    meetingWindow: () => (kind === 'shared' && windows.value !== '' ? windows.value : undefined),
  };
}
