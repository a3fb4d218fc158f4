import { isAnonymousLabel } from '../../../data/memory/speakerLabels.ts';
import {
  asRecord,
  isRecord,
  parseJson,
  textField,
  type UnknownRecord,
} from '../../../shared/input.ts';
import type { AsrUtterance } from '../types.ts';

/**
 * Maps labels to names. Contains only labels that were asked about and for which the answer has a real
 * name.
 */
export function parseNameMap(answer: string, labels: readonly string[]): Map<string, string> {
  const names = new Map<string, string>();
  const { assignments } = asRecord(extractJsonObject(answer));
  if (!Array.isArray(assignments)) return names;
  for (const assignment of assignments) {
    const label = textField(assignment, 'label')?.trim() ?? '';
    const name = textField(assignment, 'name')?.trim() ?? '';
    if (labels.includes(label) && !names.has(label) && !isAnonymousLabel(name)) {
      names.set(label, name);
    }
  }
  return names;
}

/** Returns the first JSON object in the text, ignoring any prose or code fence around it. */
export function extractJsonObject(text: string): UnknownRecord | null {
  const start = text.indexOf('{');
  let depth = 0;
  // Matches either a string, whose braces don't count, or a single brace. The last string may lack its
  // end, and must not be tried again from each of its quotes.
  for (const { 0: token, index } of text.slice(start).matchAll(/"(?:\\.|[^"\\])*"?|[{}]/gs)) {
    if (token === '{') depth += 1;
    if (token === '}') depth -= 1;
    if (depth > 0) continue;
    const value = parseJson(text.slice(start, start + index + 1));
    return isRecord(value) ? value : null;
  }
  return null;
}

/** Returns the utterances unchanged if there is nothing to rename. */
export function applyNameMap(
  utterances: readonly AsrUtterance[],
  names: ReadonlyMap<string, string>,
): readonly AsrUtterance[] {
  if (names.size === 0) return utterances;
  return utterances.map((utterance) => {
    const name = names.get(utterance.speaker.trim());
    return name === undefined ? utterance : { ...utterance, speaker: name };
  });
}
