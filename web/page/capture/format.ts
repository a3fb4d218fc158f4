/** Samples per second of everything that is recorded. */
export const SAMPLE_RATE = 16_000;

export const CHANNELS = 2;
export const FAR_END = 0;
/** The engineer's channel. */
export const MICROPHONE = 1;
