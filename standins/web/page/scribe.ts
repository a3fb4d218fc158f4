import type { LiveAsrWindowReply } from '../../../src/agent/asr/window/windowRequest.ts';
import { call, type Fulfilled } from './bridge.ts';
import type { UnwrittenWindows } from './capture/unwrittenWindows.ts';
import { wavBase64 } from './capture/wav.ts';
import type { AudioWindow } from './capture/windowCutter.ts';
import type { PanelContext } from './panel.ts';
import type { Line, Meeting, Notice, Part, Transcripts } from './transcripts.ts';
import { reasonOf } from './ui.ts';

type WindowReply = Fulfilled<LiveAsrWindowReply>;

/** Has the program write down what was said. A window that found no answer waits for another try. */
export interface Scribe {
  /** Never fails. */
  write(meeting: Meeting, window: AudioWindow, frame: Promise<string | undefined>): Promise<void>;
  /**
   * Tries again what waits, also since an earlier run of the program: one window after the other,
   * until one finds no answer again or `mayGoOn` says no.
   */
  writeRest(mayGoOn?: (meeting: Meeting) => boolean): Promise<void>;
  /** Gives up what waits. */
  dropRest(): Promise<void>;
  /** Nothing of the meeting waits. */
  isWhole(meeting: Meeting): boolean;
}

interface WaitingWindow {
  readonly meeting: Meeting;
  readonly startMs: number;
  /** The picture that came with it. */
  readonly frame?: string | undefined;
}

export function createScribe(options: {
  context: PanelContext;
  transcripts: Transcripts;
  unwritten: UnwrittenWindows;
  /** Told what became of each window: its text, or nothing while it waits. */
  onTried: (meeting: Meeting, startMs: number, part: Part | undefined) => void;
  /** Told how many windows wait, and why the latest one does. */
  onWaiting: (windows: number, reason: string) => void;
}): Scribe {
  const { context, transcripts, unwritten, onTried, onWaiting } = options;
  const { bridge, account } = context;
  let waiting: WaitingWindow[] = [];

  const loaded = unwritten.list().then((meetings) => {
    for (const [id, starts] of meetings) {
      const [startedAt = 0] = starts;
      const meeting = transcripts.get(id) ?? { id, startedAt, parts: [] };
      meeting.endedAt ??= starts.at(-1) ?? startedAt;
      waiting.push(...starts.map((startMs) => ({ meeting, startMs })));
    }
  });

  const ask = async (
    meetingId: string,
    { samples, startMs }: AudioWindow,
    frame: string | undefined,
  ): Promise<WindowReply> => {
    const reply = await call(
      bridge.liveAsr.window(crypto.randomUUID(), {
        userId: account.id,
        meetingId,
        audioWavBase64: wavBase64(samples),
        windowStartMs: Math.round(startMs),
        selfName: account.name,
        ...(frame === undefined ? {} : { frameJpegBase64: frame, frameAgeMs: 0 }),
      }),
    );
    const isEmpty = reply.utterances.length === 0 && !reply.detect;
    if (isEmpty && (await givesVerdicts())) {
      throw new Error('The model gave no answer. Is the network there, and the key right?');
    }
    return reply;
  };

  /** Whether the model says of each window, a silent one too, if anything in it was worth a notice. */
  const givesVerdicts = async (): Promise<boolean> => {
    const { provider } = await call(bridge.provider.get());
    return provider !== 'openai' && provider !== 'anthropic';
  };

  /** Whether there was an answer. */
  const write = async (
    meeting: Meeting,
    window: AudioWindow,
    frame: string | undefined,
  ): Promise<boolean> => {
    const { startMs } = window;
    let part: Part | undefined;
    try {
      part = await unwritten.finish(meeting.id, startMs, async () => {
        const written = partOf(startMs, await ask(meeting.id, window, frame));
        meeting.parts.push(written);
        meeting.parts.sort((a, b) => a.startMs - b.startMs);
        transcripts.save(meeting);
        return written;
      });
    } catch (error) {
      waiting.push({ meeting, startMs, frame });
      onWaiting(waiting.length, reasonOf(error));
    }
    onTried(meeting, startMs, part);
    return part !== undefined;
  };

  return {
    async write(meeting, window, picture) {
      await write(meeting, window, await picture.catch(() => undefined));
    },
    async writeRest(mayGoOn = () => true) {
      await loaded;
      for (;;) {
        const next = waiting.find(({ meeting }) => mayGoOn(meeting));
        if (!next) return;
        waiting = waiting.filter((each) => each !== next);
        const { meeting, startMs } = next;
        // No picture leaves after the meeting.
        const frame = meeting.endedAt === undefined ? next.frame : undefined;
        if (!(await write(meeting, await unwritten.read(meeting.id, startMs), frame))) return;
        onWaiting(waiting.length, '');
      }
    },
    async dropRest() {
      const dropped = waiting;
      waiting = [];
      onWaiting(0, '');
      for (const { meeting, startMs } of dropped) await unwritten.remove(meeting.id, startMs);
    },
    isWhole: (meeting) => !waiting.some((each) => each.meeting === meeting),
  };
}

function partOf(startMs: number, reply: WindowReply): Part {
  const lines = reply.utterances.map((utterance): Line => ({
    speaker: utterance.speaker,
    text: utterance.text,
    mine: utterance.isZarn,
    atMs: utterance.tsMs,
    ...(utterance.speakerRejected === undefined ? {} : { withheld: utterance.speakerRejected }),
  }));
  const notice = noticeOf(reply.detect);
  return { startMs, lines, ...(notice ? { notice } : {}) };
}

function noticeOf(detect: WindowReply['detect']): Notice | undefined {
  if (detect?.directedQuestion) return { kind: 'question', text: detect.directedQuestion };
  if (detect?.detected && detect.topic) return { kind: 'topic', text: detect.topic };
  return undefined;
}
