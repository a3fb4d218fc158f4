export interface PumpUtterance {
  readonly text: string;
  /** Milliseconds from the start of the recording. */
  readonly timestamp: number;
  readonly isFinal: boolean;
}

interface PumpOptions {
  readonly windowMs?: number;
  readonly maxChars?: number;
  readonly minNewChars?: number;
  readonly lastPumpedTimestamp?: number | null | undefined;
}

export interface PumpWindow {
  readonly window: string;
  /** Whether enough has been said since the last time. */
  readonly shouldPump: boolean;
  readonly latestTimestamp: number | null;
}

/**
 * Returns the latest words, in the form in which the page passes them to the detector of the two-stage
 * path.
 */
export function buildPumpWindow(
  utterances: readonly PumpUtterance[],
  options: PumpOptions = {},
): PumpWindow {
  const { windowMs = 60_000, maxChars = 2000, minNewChars = 80, lastPumpedTimestamp } = options;
  const spoken = utterances
    .filter(({ isFinal }) => isFinal)
    .map(({ text, timestamp }) => ({ text: text.trim(), timestamp }))
    .filter(({ text }) => text !== '');
  if (spoken.length === 0) return { window: '', shouldPump: false, latestTimestamp: null };

  const latest = spoken.reduce((most, { timestamp }) => Math.max(most, timestamp), -Infinity);
  const covered = spoken.filter(({ timestamp }) => timestamp >= latest - windowMs);
  const newChars = covered
    .filter(({ timestamp }) => timestamp > (lastPumpedTimestamp ?? -Infinity))
    .reduce((sum, { text }) => sum + text.length, 0);
  return {
    // Don't start with half a surrogate pair.
    window: covered
      .map(({ text }) => text)
      .join('\n')
      .slice(-maxChars)
      .replace(/^[\uDC00-\uDFFF]/, ''),
    shouldPump: newChars >= minNewChars,
    latestTimestamp: latest,
  };
}
