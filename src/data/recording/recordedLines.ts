import type { ChannelEvidence, CorpusTranscriptEntry } from './corpusBundle.ts';

/** Something that was said in a meeting while it is being recorded. */
export interface RecordedLine {
  readonly text: string;
  /** 1 if the engineer said it. Anything else means the far end. */
  readonly channel?: unknown;
  readonly speaker?: number | null | undefined;
  readonly speakerName?: string | undefined;
  readonly speakerRejected?: string | undefined;
  readonly channelEvidence?: ChannelEvidence | undefined;
  readonly isFinal?: boolean | undefined;
  readonly confidence?: number | undefined;
  /** Epoch milliseconds. Defaults to now. */
  readonly absTsMs?: number | undefined;
  /** When the audio that contained it started. */
  readonly windowStartMs?: number | undefined;
}

export interface RecordedLines {
  readonly entries: readonly CorpusTranscriptEntry[];
  add(line: RecordedLine, tsMs: number): void;
}

/** Numbers the far end's names in order of appearance, continuing after the existing entries. */
export function createRecordedLines(earlier: readonly CorpusTranscriptEntry[]): RecordedLines {
  const entries = [...earlier];
  const numbers = new Map<string, number>();
  for (const { speaker, speakerName } of earlier) {
    if (speaker !== null && speakerName) numbers.set(speakerName, speaker);
  }
  const numberOf = (name: string): number => {
    const number = numbers.get(name) ?? numbers.size;
    numbers.set(name, number);
    return number;
  };
  return {
    entries,
    add(line, tsMs) {
      const channel = line.channel === 1 ? 1 : 0;
      const name = line.speakerName?.trim() ?? '';
      entries.push({
        tsMs,
        channel,
        speaker: line.speaker ?? (channel === 0 && name !== '' ? numberOf(name) : null),
        text: line.text,
        isFinal: line.isFinal ?? true,
        confidence: line.confidence,
        speakerName: name || undefined,
        speakerRejected: line.speakerRejected?.trim() || undefined,
        channelEvidence: line.channelEvidence,
      });
    },
  };
}
