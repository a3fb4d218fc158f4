import { call } from '../bridge.ts';
import { type Capture, startCapture } from '../capture/capture.ts';
import { wavBase64 } from '../capture/wav.ts';
import { createLiveMeeting, type LiveMeeting } from '../liveMeeting.ts';
import type { Panel, PanelContext } from '../panel.ts';
import { createSourceChooser } from '../sourceChooser.ts';
import { summarise } from '../summaries.ts';
import { openTranscripts } from '../transcripts.ts';
import { createTranscriptView, showParts } from '../transcriptView.ts';
import { clockTime, dayAndTime, duration, el, icon, reasonOf, taskButton, toast } from '../ui.ts';
import { toldTranscripts } from '../unattended.ts';

/** How often the newest sound is asked whether somebody just put a question to the engineer. */
const CALLOUT_EVERY_MS = 8000;
const CALLOUT_SECONDS = 10;

const DEFAULT_WINDOW_MS = 30_000;

interface Running {
  readonly capture: Capture;
  readonly live: LiveMeeting;
  /** Ends what goes on beside the capture. */
  readonly end: AbortController;
}

export const livePanel: Panel = {
  id: 'live',
  label: 'Live',
  icon: 'live',
  mount(root, context) {
    const { bridge, account } = context;
    const ownTranscripts = openTranscripts(account.id);
    const transcripts = context.isUnattended ? toldTranscripts(ownTranscripts) : ownTranscripts;
    const chooser = createSourceChooser(context);
    const view = createTranscriptView();
    const status = el('div', { className: 'live-status', role: 'status' });
    const farEnd = meter('Meeting');
    const microphone = meter('You');
    const button = el('button', { type: 'button', id: 'live-toggle', className: 'record' });
    const waiting = el('div', { className: 'banner', hidden: true });
    root.append(
      el(
        'header',
        { className: 'hero' },
        el(
          'div',
          {},
          status,
          el('div', { className: 'meters' }, farEnd, microphone),
          chooser.element,
        ),
        button,
      ),
      waiting,
      view.element,
    );

    let running: Running | undefined;

    const say = (title: string, detail: string): void =>
      status.replaceChildren(el('strong', {}, title), el('span', {}, detail));

    const showIdle = (): void => {
      root.classList.remove('recording');
      button.replaceChildren(icon('play'), 'Start');
      const [latest] = transcripts.list();
      if (latest) {
        say(
          'Ready for the next meeting',
          `Below is the last one, of ${dayAndTime(latest.startedAt)}.`,
        );
      } else {
        say(
          `Hello, ${account.name.split(' ')[0]}`,
          'Kelvo writes down who says what, and notices what concerns you.',
        );
      }
    };

    const showWaiting = (live: LiveMeeting, windows: number, reason: string): void => {
      waiting.hidden = windows === 0;
      const parts = windows === 1 ? 'One part is' : `${windows} parts are`;
      waiting.replaceChildren(
        el('p', {}, el('strong', {}, `${parts} not written down yet. `), reason),
        taskButton('Try again', live.retry, 'button small'),
      );
    };

    const start = async (): Promise<Running> => {
      const source = await chooser.open();
      const [{ windowMs }, { enabled: mayLook }] = await Promise.all([
        call<{ windowMs: number }>(bridge.asrConfig.get()).catch(() => ({
          windowMs: DEFAULT_WINDOW_MS,
        })),
        call<{ enabled: boolean }>(bridge.screenCapture.get()).catch(() => ({ enabled: false })),
      ]);
      view.clear();
      waiting.hidden = true;
      const live = createLiveMeeting({
        context,
        transcripts,
        onWaiting: (windows, reason) => showWaiting(live, windows, reason),
      });
      const end = new AbortController();
      let isLeaving = false;
      const capture = await startCapture({
        source,
        windowMs,
        onWindow: (window) =>
          live.send({
            window,
            // No picture leaves after a stop, and a page that goes away can't wait for one.
            frame:
              mayLook && !isLeaving && !end.signal.aborted
                ? source.frame()
                : Promise.resolve(undefined),
            show: view.expect(window.startMs),
          }),
        onLevels(far, near) {
          farEnd.style.setProperty('--level', String(far));
          microphone.style.setProperty('--level', String(near));
        },
      }).catch((error: unknown) => {
        source.stop();
        throw error;
      });
      source.onEnded = () => {
        if (chooser.isSample()) void toggle();
        else toast('The meeting’s sound has ended. Your microphone is still heard.');
      };
      await call(bridge.screenCapture.setActive(true, account.id, chooser.meetingWindow())).catch(
        note,
      );

      repeat(end.signal, 1000, () =>
        say(
          duration(Date.now() - live.meeting.startedAt),
          `Listening since ${clockTime(live.meeting.startedAt)}`,
        ),
      );
      repeat(end.signal, CALLOUT_EVERY_MS, createCalloutProbe(context, capture, live));
      // A page that goes away in the middle of a meeting still hands over what it has gathered.
      addEventListener(
        'beforeunload',
        () => {
          isLeaving = true;
          capture.cut();
          isLeaving = false;
        },
        { signal: end.signal },
      );
      root.classList.add('recording');
      button.replaceChildren(icon('stop'), 'Stop');
      return { capture, live, end };
    };

    const stop = async ({ capture, live, end }: Running): Promise<void> => {
      end.abort();
      say('Finishing', 'The last words are being written down.');
      await call(bridge.screenCapture.setActive(false)).catch(note);
      await capture.stop();
      await live.settled();
      live.meeting.endedAt = Date.now();
      transcripts.save(live.meeting);
      if (live.meeting.parts.every((part) => part.lines.length === 0)) return;
      summarise(context, live.meeting).then(() => toast('The summary is under Meetings.'), note);
    };

    const toggle = async (): Promise<void> => {
      if (button.disabled) return;
      button.disabled = true;
      try {
        if (running) {
          const ending = running;
          running = undefined;
          await stop(ending);
        } else {
          running = await start();
        }
      } catch (error) {
        toast(reasonOf(error), 'error');
      }
      button.disabled = false;
      if (!running) showIdle();
    };
    button.addEventListener('click', () => void toggle());

    const [latest] = transcripts.list();
    if (latest) showParts(view, latest.parts);
    showIdle();
    if (context.isUnattended) chooser.refresh().then(toggle).catch(note);
    return () => {
      if (!running) chooser.refresh().catch(note);
    };
  },
};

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
      .then(
        (reply) => {
          if (reply.calledOut) capture.cut();
        },
        // The window's own end brings the question, only later.
        () => undefined,
      )
      .finally(() => {
        asking = false;
      });
  };
}

/** Runs at once and then at every interval, until the signal. */
function repeat(signal: AbortSignal, everyMs: number, run: () => void): void {
  run();
  const timer = setInterval(run, everyMs);
  signal.addEventListener('abort', () => clearInterval(timer));
}

function meter(label: string): HTMLElement {
  return el('div', { className: 'meter' }, el('span', {}, label), el('i'));
}

/** For what a meeting can do without. */
function note(error: unknown): void {
  console.warn(reasonOf(error));
}
