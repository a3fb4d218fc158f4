import { call } from '../bridge.ts';
import { type Capture, startCapture } from '../capture/capture.ts';
import {
  type MeetingSource,
  openRoom,
  openSampleMeeting,
  openSharedMeeting,
} from '../capture/sources.ts';
import { wavBase64 } from '../capture/wav.ts';
import { createLiveMeeting, type LiveMeeting } from '../liveMeeting.ts';
import type { Panel, PanelContext } from '../panel.ts';
import { summarise } from '../summaries.ts';
import { openTranscripts } from '../transcripts.ts';
import { createTranscriptView, showParts } from '../transcriptView.ts';
import { choices, clockTime, dayAndTime, duration, el, icon, reasonOf, toast } from '../ui.ts';
import { standinsInfo } from '../webApp.ts';

type SourceKind = 'shared' | 'room' | 'sample';

/** How often the newest sound is asked whether somebody just put a question to the engineer. */
const CALLOUT_EVERY_MS = 8000;
const CALLOUT_SECONDS = 10;

const DEFAULT_WINDOW_MS = 30_000;

export const livePanel: Panel = {
  id: 'live',
  label: 'Live',
  icon: 'live',
  mount(root, context) {
    const { bridge, account } = context;
    const transcripts = openTranscripts(account.id);
    const view = createTranscriptView();

    let sourceKind: SourceKind = 'shared';
    const setup = el('div', { className: 'setup' });
    const status = el('p', { className: 'live-status', role: 'status' });
    const meters = { farEnd: meter('Meeting'), microphone: meter('You') };
    const sound = el('div', { className: 'meters' }, meters.farEnd, meters.microphone);
    const button = el('button', { type: 'button', id: 'live-toggle', className: 'record' });
    const waiting = el('div', { className: 'banner problem', hidden: true });
    const prepared = el('div', { className: 'banner', hidden: true });
    const hero = el('header', { className: 'hero' }, el('div', {}, status, sound, setup), button);
    root.append(hero, prepared, waiting, view.element);

    let running: { capture: Capture; live: LiveMeeting; timers: number[] } | undefined;

    const showIdle = (): void => {
      root.classList.remove('recording');
      button.replaceChildren(icon('play'), 'Start');
      const [latest] = transcripts.list();
      status.replaceChildren(
        el(
          'strong',
          {},
          latest ? 'Ready for the next meeting' : `Hello, ${firstName(account.name)}`,
        ),
        el(
          'span',
          {},
          latest
            ? `Below is the last one, from ${dayAndTime(latest.startedAt)}.`
            : 'Kelvo writes down who says what, and notices what concerns you.',
        ),
      );
    };

    const start = async (): Promise<void> => {
      const source = await openSource(sourceKind, context);
      const windowMs = await call<{ windowMs: number }>(bridge.asrConfig.get())
        .then((reply) => reply.windowMs)
        .catch(() => DEFAULT_WINDOW_MS);
      const mayLook = await call<{ enabled: boolean }>(bridge.screenCapture.get())
        .then((reply) => reply.enabled)
        .catch(() => false);

      view.clear();
      waiting.hidden = true;
      const live = createLiveMeeting({
        context,
        transcripts,
        onWaiting(windows, reason) {
          waiting.hidden = windows === 0;
          const again = el('button', { type: 'button', className: 'button small' }, 'Try again');
          again.addEventListener('click', () => live.retry());
          const parts = windows === 1 ? 'One part' : `${windows} parts`;
          waiting.replaceChildren(
            el('p', {}, el('strong', {}, `${parts} not written down yet. `), reason),
            again,
          );
        },
      });
      let leaving = false;
      const capture = await startCapture({
        source,
        windowMs,
        onWindow: (window) =>
          live.send({
            window,
            frame: mayLook && !leaving ? source.frame() : Promise.resolve(undefined),
            show: view.expect(window.startMs),
          }),
        onLevels(farEnd, microphone) {
          meters.farEnd.style.setProperty('--level', String(farEnd));
          meters.microphone.style.setProperty('--level', String(microphone));
        },
      }).catch((error: unknown) => {
        source.stop();
        throw error;
      });
      await call(bridge.screenCapture.setActive(true, account.id)).catch(reportQuietly);
      source.onEnded = () => {
        if (sourceKind === 'sample') void toggle();
        else toast('The meeting’s sound has ended. Your microphone is still heard.');
      };
      // A page that goes away mid-meeting still hands over what it has gathered.
      addEventListener('pagehide', () => {
        leaving = true;
        capture.cut();
      });

      const showTime = (): void =>
        status.replaceChildren(
          el('strong', {}, duration(Date.now() - live.meeting.startedAt)),
          el('span', {}, `Listening since ${clockTime(live.meeting.startedAt)}`),
        );
      showTime();
      root.classList.add('recording');
      button.replaceChildren(icon('stop'), 'Stop');
      running = {
        capture,
        live,
        timers: [
          window.setInterval(showTime, 1000),
          window.setInterval(createCalloutProbe(context, capture, live), CALLOUT_EVERY_MS),
        ],
      };
    };

    const stop = async ({ capture, live, timers }: NonNullable<typeof running>): Promise<void> => {
      running = undefined;
      timers.forEach((timer) => clearInterval(timer));
      status.replaceChildren(
        el('strong', {}, 'Finishing'),
        el('span', {}, 'The last words are being written down.'),
      );
      await call(bridge.screenCapture.setActive(false)).catch(reportQuietly);
      await capture.stop();
      await live.settled();
      live.meeting.endedAt = Date.now();
      transcripts.save(live.meeting);
      if (live.meeting.parts.some((part) => part.lines.length > 0)) {
        summarise(context, live.meeting).then(
          () => toast('The summary is ready under Meetings.'),
          reportQuietly,
        );
      }
    };

    const toggle = async (): Promise<void> => {
      if (button.disabled) return;
      button.disabled = true;
      try {
        await (running ? stop(running) : start());
      } catch (error) {
        toast(reasonOf(error), 'error');
      }
      button.disabled = false;
      if (!running) showIdle();
    };
    button.addEventListener('click', () => void toggle());

    const showSetup = async (): Promise<void> => {
      const info = await standinsInfo();
      prepared.hidden = info.preparedVendors.length === 0;
      prepared.replaceChildren(
        el(
          'p',
          {},
          el('strong', {}, 'Prepared answers. '),
          `A stand-in for ${info.preparedVendors.join(' and ')} knows the sample meeting only.`,
        ),
        el('a', { href: '#settings' }, 'Set a key'),
      );
      if (info.sampleMeeting && info.preparedVendors.length > 0) sourceKind = 'sample';
      setup.replaceChildren(
        choices<SourceKind>(
          'What to listen to',
          [
            { value: 'shared', label: 'Online meeting', hint: 'microphone and shared sound' },
            { value: 'room', label: 'In a room', hint: 'microphone only' },
            ...(info.sampleMeeting
              ? [{ value: 'sample' as const, label: 'Sample meeting', hint: 'a short recording' }]
              : []),
          ],
          sourceKind,
          async (value) => {
            sourceKind = value;
          },
        ),
      );
    };

    const [latest] = transcripts.list();
    if (latest) showParts(view, latest.parts);
    showIdle();
    return () => {
      if (!running) showSetup().catch(reportQuietly);
    };
  },
};

async function openSource(kind: SourceKind, { bridge }: PanelContext): Promise<MeetingSource> {
  if (kind === 'sample') return openSampleMeeting('/sample/meeting.wav');
  if (kind === 'room') return openRoom();
  const access = await call<string>(bridge.getScreenRecordingAccess()).catch(() => 'granted');
  if (access !== 'granted') {
    await call(bridge.openScreenRecordingSettings()).catch(reportQuietly);
    throw new Error(
      'Allow Kelvo to record the screen in the settings that opened, then restart it.',
    );
  }
  return openSharedMeeting(bridge);
}

/** Closes the window early when somebody has just asked the engineer something. */
function createCalloutProbe(
  { bridge, account }: PanelContext,
  capture: Capture,
  { meeting }: LiveMeeting,
): () => void {
  let asking = false;
  return () => {
    const recent = capture.recent(CALLOUT_SECONDS);
    if (asking || recent.length === 0) return;
    asking = true;
    call<{ calledOut: boolean }>(
      bridge.liveAsr.calloutProbe(crypto.randomUUID(), wavBase64(recent), account.name, meeting.id),
    )
      .then((reply) => {
        if (reply.calledOut) capture.cut();
      })
      .catch(() => undefined)
      .finally(() => {
        asking = false;
      });
  };
}

function meter(label: string): HTMLElement {
  return el('div', { className: 'meter' }, el('span', {}, label), el('i'));
}

const firstName = (name: string): string => name.split(' ')[0] ?? name;

/** For what a meeting can do without. */
function reportQuietly(error: unknown): void {
  console.warn(reasonOf(error));
}
