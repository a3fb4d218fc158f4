/*
 * Records a meeting and shows its transcript while it is being written. Starting opens a sound
 * source and a capture, whose windows go to the scribe, and the scribe reports each try back to
 * the view. Stopping ends the capture first, then waits in the background for the last windows,
 * saves the meeting and asks for a summary if nothing is missing. Whether a meeting is on is held
 * in one variable that the toggle alone changes. Windows that couldn't be written wait in a store
 * for the account and are tried again later.
 */
import { call } from '../bridge.ts';
import { type Capture, startCapture } from '../capture/capture.ts';
import { openUnwrittenWindows } from '../capture/unwrittenWindows.ts';
import { wavBase64 } from '../capture/wav.ts';
import type { Panel, PanelContext } from '../panel.ts';
import { createScribe } from '../scribe.ts';
import { createSourceChooser } from '../sourceChooser.ts';
import { createSourceWatch } from '../sourceWatch.ts';
import { summarise } from '../summaries.ts';
import { isWordless, type Meeting, openTranscripts } from '../transcripts.ts';
import { createTranscriptView, showParts } from '../transcriptView.ts';
import { clockTime, dayAndTime, duration, el, icon, reasonOf, taskButton, toast } from '../ui.ts';
import { toldTranscripts } from '../unattended.ts';

/** How often the newest sound is asked whether somebody just put a question to the engineer. */
const CALLOUT_EVERY_MS = 8000;
/**
 * Longer than the interval between two probes, so neighbouring ones overlap: 10 seconds of sound
 * every 8 seconds leaves about 2 in common, and a short question on the border isn't cut in half.
 */
const CALLOUT_SECONDS = 10;

/**
 * Used when the configured length can't be read.
 */
const DEFAULT_WINDOW_MS = 30_000;

/**
 * What a stop needs to know about the meeting that is on.
 */
interface Running {
  readonly capture: Capture;
  readonly meeting: Meeting;
  /** Each window that is written down, or waits for another try. */
  readonly writing: readonly Promise<void>[];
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
    const unwritten = openUnwrittenWindows(account.id);
    const chooser = createSourceChooser(context);
    const view = createTranscriptView();
    const status = el('div', { className: 'live-status', role: 'status' });
    const farEnd = meter('Meeting');
    const microphone = meter('You');
    const button = el('button', { type: 'button', id: 'live-toggle', className: 'record' });
    const sourceWatch = createSourceWatch();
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
      sourceWatch.element,
      waiting,
      view.element,
    );

    // Set once a start has succeeded, and cleared before a stop begins, so it is undefined during
    // both.
    let running: Running | undefined;
    /** Whose transcript is in view. */
    let shown: string | undefined;

    const say = (title: string, detail: string): void =>
      status.replaceChildren(el('strong', {}, title), el('span', {}, detail));

    const showButton = (isRecording: boolean): void => {
      root.classList.toggle('recording', isRecording);
      button.replaceChildren(icon(isRecording ? 'stop' : 'play'), isRecording ? 'Stop' : 'Start');
    };

    // The parts are drawn only if another transcript is in view; the one just recorded is already
    // there.
    const showIdle = (): void => {
      const [latest] = transcripts.list();
      if (latest) {
        if (latest.id !== shown) showParts(view, latest.parts);
        shown = latest.id;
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

    const scribe = createScribe({
      context,
      transcripts,
      unwritten,
      onTried(meeting, startMs, part) {
        // A retry can concern an older meeting, whose parts don't belong in the view of this one.
        if (meeting.id === shown) view.show(startMs, part);
        // The end is set once the first tries are over, so this is for windows that a later try
        // filled in. While others are still missing, the check for a whole meeting holds the
        // summary back.
        if (part && meeting.endedAt !== undefined) summariseWhole(meeting);
      },
      onWaiting(windows, reason) {
        // With no windows left the banner hides, though its text is still replaced.
        waiting.hidden = windows === 0;
        const parts = windows === 1 ? 'One part is' : `${windows} parts are`;
        waiting.replaceChildren(
          el('p', {}, el('strong', {}, `${parts} not written down yet. `), reason),
          taskButton('Try again', writeRest, 'button small'),
          taskButton('Leave out', scribe.dropRest, 'button small plain'),
        );
      },
    });

    /** A meeting that goes on isn't kept from its own windows by those of others. */
    const writeRest = async (): Promise<void> => {
      await scribe.writeRest((meeting) => !running || meeting === running.meeting);
      if (!running) showIdle();
    };

    // Called after the first tries and again after each late part, so it has to turn away meetings
    // that are wordless or still have gaps. It doesn't wait for the summary, and a failure goes to
    // the console only.
    const summariseWhole = (meeting: Meeting): void => {
      if (isWordless(meeting) || !scribe.isWhole(meeting)) return;
      summarise(context, meeting).then(() => toast('The summary is under Meetings.'), note);
    };

    const start = async (): Promise<Running> => {
      // Comes before any change to the view, so if no source can be opened, the last transcript
      // stays where it is.
      const source = await chooser.open();
      // Neither setting may keep a meeting from starting: without an answer, windows last 30
      // seconds and no pictures are taken.
      const [{ windowMs }, { enabled: mayLook }] = await Promise.all([
        call(bridge.asrConfig.get()).catch(() => ({
          windowMs: DEFAULT_WINDOW_MS,
        })),
        call(bridge.screenCapture.get()).catch(() => ({ enabled: false })),
      ]);
      const meeting: Meeting = { id: crypto.randomUUID(), startedAt: Date.now(), parts: [] };
      // The capture goes on adding to this same array after it has been handed over in the result,
      // which is how the finish gets to wait for windows that came later.
      const writing: Promise<void>[] = [];
      const end = new AbortController();
      // The view is emptied and given its new meeting before the capture starts, so that the first
      // window finds its place and its text isn't taken for another meeting's.
      view.clear();
      shown = meeting.id;
      const capture = await startCapture({
        source,
        windowMs,
        // The sound is stored under the meeting's id apart from the writing, so that a window can
        // be tried again.
        onPiece: (piece) => unwritten.add(meeting.id, piece),
        onWindow(window) {
          // Holds a place at the window's start, the same key under which the text arrives later.
          view.expect(window.startMs);
          // No picture leaves after a stop.
          const frame =
            mayLook && !end.signal.aborted ? source.frame() : Promise.resolve(undefined);
          // Not awaited, so a slow window doesn't hold up the next one.
          writing.push(scribe.write(meeting, window, frame));
        },
        onLevels(far, near) {
          farEnd.style.setProperty('--level', String(far));
          microphone.style.setProperty('--level', String(near));
        },
      }).catch((error: unknown) => {
        // The source is already open at this point and nothing else would close it. The error goes
        // on to the toggle, which shows it.
        source.stop();
        throw error;
      });
      // The watch gets the same toggle as the button, so a stop from there takes the same path.
      sourceWatch.watch(source, end.signal, () => void toggle());
      // A failure here is only noted, and the recording goes on.
      await call(bridge.screenCapture.setActive(true, account.id, chooser.meetingWindow())).catch(
        note,
      );

      repeat(end.signal, 1000, () =>
        say(
          duration(Date.now() - meeting.startedAt),
          `Listening since ${clockTime(meeting.startedAt)}`,
        ),
      );
      repeat(end.signal, CALLOUT_EVERY_MS, createCalloutProbe(context, capture, meeting));
      return { capture, meeting, writing, end };
    };

    // The order matters. The abort comes first: it ends the clock, which would otherwise write
    // over the “Finishing” message, and keeps the last window from taking a picture. The capture
    // is then stopped and awaited, so that its last window is among those the finish waits for.
    const stop = async ({ capture, meeting, writing, end }: Running): Promise<void> => {
      end.abort();
      say('Finishing', 'The last words are being written down.');
      await call(bridge.screenCapture.setActive(false)).catch(note);
      await capture.stop();
      // Not awaited, so the button is free again while the last words are still being written.
      finish(meeting, writing).catch(note);
    };

    /** Another meeting can begin meanwhile. */
    const finish = async (meeting: Meeting, writing: readonly Promise<void>[]): Promise<void> => {
      await Promise.all(writing);
      // Set after the first tries, because from here on a late part may set off the summary by
      // itself.
      meeting.endedAt = Date.now();
      transcripts.save(meeting);
      summariseWhole(meeting);
      // If another meeting has begun, the older windows are left for now, and the finish of that
      // meeting comes back to them.
      if (!running) await writeRest();
    };

    const toggle = async (): Promise<void> => {
      // The disabled button also serves as a lock: a call that arrives while a start or stop is
      // under way is dropped, whoever makes it.
      if (button.disabled) return;
      button.disabled = true;
      try {
        if (running) {
          const ending = running;
          // Cleared before the wait, so that even a failed stop leaves the panel ready for a new
          // start, and the finish can tell whether another meeting has begun.
          running = undefined;
          await stop(ending);
        } else {
          running = await start();
        }
      } catch (error) {
        toast(reasonOf(error), 'error');
      }
      // Reached after a failure too, so the label follows what is really going on: a failed start
      // shows “Start” again.
      showButton(running !== undefined);
      button.disabled = false;
    };
    button.addEventListener('click', () => void toggle());

    showButton(false);
    showIdle();
    // Tries the windows that an earlier visit left unwritten.
    writeRest().catch(note);
    if (context.isUnattended) chooser.refresh().then(toggle).catch(note);
    // Runs each time the panel comes into view, but leaves the sources alone during a recording.
    return () => {
      if (!running) chooser.refresh().catch(note);
    };
  },
};

/** Closes the window early when somebody has just asked the engineer something. */
function createCalloutProbe(
  { bridge, account }: PanelContext,
  capture: Capture,
  meeting: Meeting,
): () => void {
  // True while a probe waits for its reply. If that takes longer than the interval, the next turns
  // are skipped, so two probes never overlap.
  let asking = false;
  return () => {
    const recent = capture.recent(CALLOUT_SECONDS);
    if (asking || recent.length === 0) return;
    asking = true;
    call(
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
  // Without this first run, the status would stay unchanged for a whole interval.
  run();
  const timer = setInterval(run, everyMs);
  signal.addEventListener('abort', () => clearInterval(timer));
}

/**
 * The capture sets the level as a style property on the outer element, and the inner one inherits
 * it.
 */
function meter(label: string): HTMLElement {
  return el('div', { className: 'meter' }, el('span', {}, label), el('i'));
}

/** For what a meeting can do without. */
function note(error: unknown): void {
  console.warn(reasonOf(error));
}
