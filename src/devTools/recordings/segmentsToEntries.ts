import { isSamePerson } from '../../agent/asr/roster/samePerson.ts';
import type { CorpusTranscriptEntry } from '../../data/recording/corpusBundle.ts';

/** A line of a meeting, as stored in the engineer's memory. */
export interface SegmentRow {
  readonly text: string;
  readonly speaker: string | null;
  readonly timestamp: string;
  readonly is_final: number;
  readonly confidence: number | null;
}

/** Converts stored lines to the form that bundles use, with times from the start of the recording. */
export function mapSegmentsToEntries(
  rows: readonly SegmentRow[],
  capturedAtIso: string,
  selfName: string,
): CorpusTranscriptEntry[] {
  const startedAt = Date.parse(capturedAtIso);
  const numbers = new Map<string, number>();
  return rows
    .filter(({ text }) => typeof text === 'string' && text.trim() !== '')
    .map((row) => ({ ...row, atMs: Date.parse(row.timestamp) }))
    .toSorted((a, b) => a.atMs - b.atMs)
    .map(({ text, speaker, atMs, is_final, confidence }) => {
      const name = speaker?.trim() ?? '';
      // Never matches if either name is empty.
      const isSelf = isSamePerson(selfName, name);
      if (!isSelf && name !== '' && !numbers.has(name)) numbers.set(name, numbers.size);
      return {
        tsMs: Math.max(0, Math.round(atMs - startedAt)),
        channel: isSelf ? 1 : 0,
        speaker: isSelf ? null : (numbers.get(name) ?? null),
        text,
        isFinal: is_final === 1,
        confidence: confidence ?? undefined,
        speakerName: name || undefined,
      };
    });
}
