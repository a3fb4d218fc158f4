/** Samples per second in each channel. */
export const RECORD_SAMPLE_RATE = 16_000;
/** The far end, then the engineer's microphone. */
export const RECORD_CHANNELS = 2;
/** One sample of both channels. */
export const RECORD_FRAME_BYTES = RECORD_CHANNELS * 2;
