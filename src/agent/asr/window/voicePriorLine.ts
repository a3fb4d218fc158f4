import type { AsrUtterance, VoicePriorCounters } from '../types.ts';

/** Returns a window's voice counts as a line for the log, with a hint if they look like a fault. */
export function voicePriorLine(
  counters: VoicePriorCounters,
  heard: readonly Pick<AsrUtterance, 'isZarn'>[],
): string {
  const { wired, utterances, asked, opinions, aboveGate, hedged } = counters;
  const { skippedNearEnd, rosterSize, topCos } = counters;
  const line =
    `[voiceprint] window prior=${wired ? 'ON' : 'OFF'} utts=${utterances} asked=${asked} ` +
    `opinions=${opinions} overGate=${aboveGate} hedged=${hedged} skippedNearEnd=${skippedNearEnd} ` +
    `roster=${rosterSize} topCos=${topCos?.toFixed(3) ?? '-'}`;
  if (!wired) return line;
  if (asked > 0 && opinions === 0) {
    return `${line}  (COLD START — embedding fine, nobody enrolled yet)`;
  }
  // While only the engineer speaks, there is no voice at the far end to identify.
  const isFarEndHeard = heard.some(({ isZarn }) => !isZarn);
  return asked === 0 && isFarEndHeard
    ? `${line}  ⚠ asked=0 with utterances present — mono audio, undecodable WAV, or every span < 0.4s`
    : line;
}
