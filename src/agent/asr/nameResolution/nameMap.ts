import {
  asRecord,
  isRecord,
  parseJson,
  textField,
  type UnknownRecord,
} from '../../../shared/input.ts';
import type { AsrUtterance } from '../types.ts';
import { isAnonymousLabel } from './anonymousLabels.ts';

/** Label to name, for the labels asked about that the answer gives a real name. */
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

/** The first JSON object of a text, whatever prose or code fence stands around it. */
export function extractJsonObject(text: string): UnknownRecord | null {
  const start = text.indexOf('{');
  let depth = 0;
  // A whole string, in which no brace counts, or one brace.
  for (const { 0: token, index } of text.slice(start).matchAll(/"(?:\\.|[^"\\])*"|[{}]/gs)) {
    if (token === '{') depth += 1;
    if (token === '}') depth -= 1;
    if (depth > 0) continue;
    const value = parseJson(text.slice(start, start + index + 1));
    return isRecord(value) ? value : null;
  }
  return null;
}

/** The utterances as they are when there is nothing to rename. */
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
