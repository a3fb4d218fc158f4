import type { MemoryManager } from '../../../data/memory/memoryManager.ts';
import type { ChannelEvidence } from '../../../data/recording/corpusBundle.ts';
import type { CorpusRecorderPort } from '../../../data/recording/corpusRecorder.ts';
import type { MeetingId, UserId } from '../../../shared/ids.ts';
import { isSamePerson } from '../roster/samePerson.ts';
import type { HeardSegment } from './runAsrWindow.ts';
import type { TranscriptKeeper } from './transcriptKeeper.ts';

interface TranscriptTeeOptions {
  readonly userId?: UserId | undefined;
  readonly meetingId?: MeetingId | undefined;
  readonly windowStartMs: number;
  /** The engineer's name, or an empty string. */
  readonly selfName: string;
  readonly recorder?: Pick<CorpusRecorderPort, 'pushTranscript'> | undefined;
  readonly memory?: Pick<MemoryManager, 'forUser'> | undefined;
  readonly keeper: TranscriptKeeper;
}

/** Adds each line of a window to the recording and to the meeting's transcript. Never throws. */
export function createTranscriptTee(
  options: TranscriptTeeOptions,
): (segment: HeardSegment) => void {
  const { userId, meetingId, windowStartMs, selfName, recorder, memory, keeper } = options;

  const record = (segment: HeardSegment): void => {
    const { text, speakerRejected, isFinal, timestamp } = segment;
    const speakerName = segment.speaker.trim();
    const [isSelf, channelEvidence] = sideOf(segment, selfName);
    recorder?.pushTranscript({
      text,
      channel: isSelf ? 1 : 0,
      channelEvidence,
      ...(speakerName ? { speakerName } : {}),
      ...(speakerRejected ? { speakerRejected } : {}),
      isFinal,
      absTsMs: Date.parse(timestamp),
      windowStartMs,
    });
  };

  return (segment) => {
    try {
      record(segment);
    } catch {
      // The meeting's transcript must not depend on a recording.
    }
    if (!memory || !userId || !meetingId) return;
    keeper.keep(memory, userId, meetingId, { ...segment, windowStartMs });
  };
}

/** Returns whether the engineer said the line, according to the best evidence available. */
function sideOf(
  { speaker, onset, channel }: HeardSegment,
  selfName: string,
): [isSelf: boolean, ChannelEvidence] {
  const name = speaker.trim();
  if (name) return [isSamePerson(selfName, name), 'name'];
  if (onset === 'self' || onset === 'other') return [onset === 'self', 'onset'];
  return channel === 'right' ? [true, 'dominance'] : [false, 'default'];
}
