import type { AsrUtterance, ChannelHealth, OnsetVerdict } from '../types.ts';
import { withholdName } from './nameHedge.ts';

/**
 * Withholds each name that is contradicted by the channel on which its line starts: the engineer's name
 * on a line from the far end, or somebody else's on a line from the engineer's microphone.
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

  // A turn is contiguous: if a name is wrong for one line, it is also wrong for neighbouring lines with
  // the same name, unless there is separate evidence for them.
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
 * Stricter than the check for known voices: two full names must be equal, but a first name alone
 * matches a full name that starts with it.
 */
function namesSamePerson(one: string, other: string): boolean {
  const [a, b] = [wordsOf(one), wordsOf(other)];
  if (a.length === 1 || b.length === 1) return a[0] === b[0];
  return a.join(' ') === b.join(' ');
}

function wordsOf(name: string): string[] {
  return name.trim().toLowerCase().split(/\s+/);
}
