import { isPlaceholderName } from '../../data/memory/speakerLabels.ts';
import {
  CONFIDENCE_THRESHOLD,
  type HeardLine,
  inferSpeakerNames,
  nameSingleLines,
  type NamingOptions,
  type SpeakerMap,
} from './speakerNames.ts';

/** What a transcript calls somebody it can't name, in lower case. */
const PLACEHOLDER_NAMES = new Set(['you', 'me', 'i', 'self', 'unknown', 'unnamed', 'speaker']);
const BARE_LABEL = /^speaker\s+\S+$/i;

/**
 * Returns a meeting as the model reads it, and who took part, as far as this can be found out without a
 * model.
 */
export function nameTranscript(
  segments: readonly HeardLine[],
  localUserName: string | undefined,
): { transcript: string; participants: string[] } {
  const naming: NamingOptions = {
    localUserName,
    // Live transcription names the microphone's side; older transcripts number the channels.
    ...(segments.some(({ channel }) => channel === 'right') ? { localChannel: 'right' } : {}),
  };
  const lines = nameSingleLines(segments, naming);
  const names = inferSpeakerNames(lines, naming);
  return {
    transcript: formatSegmentsWithNames(lines, names),
    participants: resolveRoster(names),
  };
}

/** Returns one line per segment: "[Name]: text". */
export function formatSegmentsWithNames(lines: readonly HeardLine[], map: SpeakerMap): string {
  return lines.map((line) => `[${speakerLabel(line, map)}]: ${line.text}`).join('\n');
}

export function speakerLabel({ speaker }: Pick<HeardLine, 'speaker'>, map: SpeakerMap): string {
  if (!speaker || isPlaceholderName(speaker)) return 'Unknown';
  const named = map[speaker];
  return named && named.confidence >= CONFIDENCE_THRESHOLD ? named.name : `Speaker ${speaker}`;
}

/** Returns the names of those who took part, without duplicates. */
export function resolveRoster(map: SpeakerMap): string[] {
  const names = new Map<string, string>();
  for (const { name, confidence } of Object.values(map)) {
    const shown = typeof name === 'string' ? name.trim() : '';
    const folded = shown.toLowerCase();
    const isName = shown !== '' && !BARE_LABEL.test(shown) && !PLACEHOLDER_NAMES.has(folded);
    if (isName && confidence >= CONFIDENCE_THRESHOLD && !names.has(folded))
      names.set(folded, shown);
  }
  return [...names.values()];
}
