import type { AsrUtterance, ChannelHealth, OnsetVerdict } from '../types.ts';
import { withholdName } from './nameHedge.ts';

/**
 * Withholds each name that the channel at its line's onset contradicts: the engineer's name on a line
 * of the far end, or somebody else's on a line of the engineer.
 */
export function suppressContradictedAttribution(
  utterances: readonly AsrUtterance[],
  selfName: string | undefined,
  health: ChannelHealth,
  onsets: readonly OnsetVerdict[],
): AsrUtterance[] {
  if (!selfName?.trim() || health.audioChannelHealth !== 'stereo') return [...utterances];
  const claims = utterances.map(({ speaker }) => speaker.trim());
  const contradicted = claims.map((claim, index) => {
    const onset = onsets[index] ?? 'unknown';
    if (claim === '' || onset === 'unknown') return false;
    return namesSamePerson(claim, selfName) !== (onset === 'self');
  });

  // A turn is contiguous: what is wrong for one line of it is wrong for the neighbours that say the
  // same, unless they have evidence of their own.
  const spreadFrom = (index: number, step: 1 | -1): void => {
    let at = index + step;
    while (claims[at] === claims[index] && (onsets[at] ?? 'unknown') === 'unknown') {
      contradicted[at] = true;
      at += step;
    }
  };
  for (const [index, isOrigin] of [...contradicted].entries()) {
    if (isOrigin) [1 as const, -1 as const].forEach((step) => spreadFrom(index, step));
  }
  return utterances.map((utterance, index) =>
    contradicted[index] ? withholdName(utterance) : utterance,
  );
}

/**
 * Stricter than the test for known voices: two full names must be equal, but a first name alone
 * stands for a full name that begins with it.
 */
function namesSamePerson(one: string, other: string): boolean {
  const [a, b] = [wordsOf(one), wordsOf(other)];
  if (a.length === 1 || b.length === 1) return a[0] === b[0];
  return a.join(' ') === b.join(' ');
}

function wordsOf(name: string): string[] {
  return name.trim().toLowerCase().split(/\s+/);
}
