export interface PumpUtterance {
  readonly text: string;
  /** Milliseconds from the recording's start. */
  readonly timestamp: number;
  readonly isFinal: boolean;
}

export interface PumpOptions {
  readonly windowMs?: number;
  readonly maxChars?: number;
  readonly minNewChars?: number;
  readonly lastPumpedTimestamp?: number | null | undefined;
}

export interface PumpWindow {
  readonly window: string;
  /** Enough was said since the last time. */
  readonly shouldPump: boolean;
  readonly latestTimestamp: number | null;
}

/** The latest words, as the page hands them to the detector of the two-stage path. */
export function buildPumpWindow(
  utterances: readonly PumpUtterance[],
  options: PumpOptions = {},
): PumpWindow {
  const { windowMs = 60_000, maxChars = 2000, minNewChars = 80, lastPumpedTimestamp } = options;
  const said = utterances
    .filter(({ isFinal }) => isFinal)
    .map(({ text, timestamp }) => ({ text: text.trim(), timestamp }))
    .filter(({ text }) => text !== '');
  if (said.length === 0) return { window: '', shouldPump: false, latestTimestamp: null };

  const latest = said.reduce((most, { timestamp }) => Math.max(most, timestamp), -Infinity);
  const covered = said.filter(({ timestamp }) => timestamp >= latest - windowMs);
  const newChars = covered
    .filter(({ timestamp }) => timestamp > (lastPumpedTimestamp ?? -Infinity))
    .reduce((sum, { text }) => sum + text.length, 0);
  return {
    // A pair of code units isn't cut in half.
    window: covered
      .map(({ text }) => text)
      .join('\n')
      .slice(-maxChars)
      .replace(/^[\uDC00-\uDFFF]/, ''),
    shouldPump: newChars >= minNewChars,
    latestTimestamp: latest,
  };
}
