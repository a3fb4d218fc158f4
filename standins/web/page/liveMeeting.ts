import type { PanelContext } from './panel.ts';
import { call } from './bridge.ts';
import { wavBase64 } from './capture/wav.ts';
import type { AudioWindow } from './capture/windowCutter.ts';
import type { Line, Meeting, Notice, Part, Transcripts } from './transcripts.ts';
import { reasonOf } from './ui.ts';

/** The program's answer for one window of sound, as far as this page shows it. */
interface WindowReply {
  utterances: {
    speaker: string;
    text: string;
    isZarn: boolean;
    tsMs: number;
    speakerRejected?: string;
  }[];
  detect?: { detected: boolean; topic?: string; directedQuestion?: string };
}

interface SentWindow {
  readonly window: AudioWindow;
  readonly frame: Promise<string | undefined>;
  /** Given none as long as there is no text. */
  readonly show: (part: Part | undefined) => void;
}

export interface LiveMeeting {
  readonly meeting: Meeting;
  /** Has a window written down. */
  send(sent: SentWindow): void;
  /** Sends the windows again that found no answer. */
  retry(): Promise<void>;
  /** When no window is under way any more. */
  settled(): Promise<void>;
}

/** Windows that wait for another try; older ones go, so that a meeting without a key ends well. */
const MAX_WAITING = 60;

/** Hands a meeting's sound to the program window by window, and keeps what comes back. */
export function createLiveMeeting(options: {
  context: PanelContext;
  transcripts: Transcripts;
  onWaiting: (windows: number, reason: string) => void;
}): LiveMeeting {
  const { context, transcripts, onWaiting } = options;
  const { bridge, account } = context;
  const meeting: Meeting = { id: crypto.randomUUID(), startedAt: Date.now(), parts: [] };
  const waiting: SentWindow[] = [];
  const underWay = new Set<Promise<void>>();

  const transcribe = async (sent: SentWindow): Promise<void> => {
    const { samples, startMs } = sent.window;
    const frame = await sent.frame.catch(() => undefined);
    try {
      const reply = await call<WindowReply>(
        bridge.liveAsr.window(crypto.randomUUID(), {
          userId: account.id,
          meetingId: meeting.id,
          audioWavBase64: wavBase64(samples),
          windowStartMs: Math.round(startMs),
          selfName: account.name,
          ...(frame === undefined ? {} : { frameJpegBase64: frame, frameAgeMs: 0 }),
        }),
      );
      const part = partOf(startMs, reply);
      meeting.parts.push(part);
      meeting.parts.sort((a, b) => a.startMs - b.startMs);
      transcripts.save(meeting);
      sent.show(part);
    } catch (error) {
      sent.show(undefined);
      waiting.push(sent);
      if (waiting.length > MAX_WAITING) waiting.shift();
      onWaiting(waiting.length, reasonOf(error));
    }
  };

  const follow = (started: Promise<void>): Promise<void> => {
    const work = started.finally(() => underWay.delete(work));
    underWay.add(work);
    return work;
  };
  const sendInTurn = async (windows: SentWindow[]): Promise<void> => {
    for (const sent of windows) await transcribe(sent);
  };

  return {
    meeting,
    send: (sent) => void follow(transcribe(sent)),
    retry() {
      onWaiting(0, '');
      return follow(sendInTurn(waiting.splice(0)));
    },
    async settled() {
      while (underWay.size > 0) await Promise.all(underWay);
    },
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
