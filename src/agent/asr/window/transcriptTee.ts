import type { MemoryManager } from '../../../memory/memoryManager.ts';
import { errorText } from '../../../shared/errors.ts';
import { textField } from '../../../shared/input.ts';
import { namesMatch } from '../roster/namesMatch.ts';
import type { ChannelEvidence, CorpusRecorderPort } from '../liveAsrDeps.ts';
import type { OutageLog } from './outageLog.ts';
import type { HeardSegment } from './runAsrWindow.ts';

export interface TranscriptTeeOptions {
  readonly userId?: string | undefined;
  readonly meetingId?: string | undefined;
  /** The engineer's name, or empty. */
  readonly selfName: string;
  readonly recorder?: Pick<CorpusRecorderPort, 'pushTranscript'> | undefined;
  readonly memory?: Pick<MemoryManager, 'forUser'> | undefined;
  readonly outages: OutageLog;
}

/** Puts each line of a window into the recording and into the meeting's transcript. Never throws. */
export function createTranscriptTee(
  options: TranscriptTeeOptions,
): (segment: HeardSegment) => void {
  const { userId, meetingId, selfName, recorder, memory, outages } = options;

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
    });
  };

  /** Asynchronous from its first step on, since `forUser` may throw before there is a promise. */
  const store = async (segment: HeardSegment): Promise<void> => {
    if (!memory || !userId || !meetingId) return;
    const { transcripts } = await memory.forUser(userId);
    await transcripts.append(meetingId, [segment]);
    outages.worked();
  };

  return (segment) => {
    try {
      record(segment);
    } catch {
      // The meeting's transcript doesn't depend on a recording.
    }
    store(segment).catch((error: unknown) => {
      outages.failed(textField(error, 'code') ?? errorText(error));
    });
  };
}

/** Whether the engineer said the line, by the best evidence that it has. */
function sideOf(
  { speaker, onset, channel }: HeardSegment,
  selfName: string,
): [isSelf: boolean, ChannelEvidence] {
  const name = speaker.trim();
  if (name) return [selfName !== '' && namesMatch(selfName, name), 'name'];
  if (onset === 'self' || onset === 'other') return [onset === 'self', 'onset'];
  return channel === 'right' ? [true, 'dominance'] : [false, 'default'];
}
