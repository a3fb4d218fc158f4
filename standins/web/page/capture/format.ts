/** Samples a second of everything that is recorded. */
export const SAMPLE_RATE = 16_000;

/** Channel 0 is the far end, channel 1 the engineer's microphone. */
export const CHANNELS = 2;
