/** Samples a second of each channel. */
export const RECORD_SAMPLE_RATE = 16_000;
/** The far end, then the engineer's microphone. */
export const RECORD_CHANNELS = 2;
/** One moment in both channels. */
export const RECORD_FRAME_BYTES = RECORD_CHANNELS * 2;
