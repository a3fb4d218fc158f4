import { syncBuiltinESMExports } from 'node:module';
import timers from 'node:timers/promises';

/** Tells where the listener answers. */
export const LISTENER_VARIABLE = 'KELVO_SAMPLE_LISTENER_URL';

/**
 * Preloaded into a tool that plays a recorded meeting faster than it was. Each pause between two sounds
 * lasts until the listener, who is at work in one process, has answered a request: on a busy machine it
 * would fall behind the meeting otherwise, and what it says would come too late.
 */
const listener = process.env[LISTENER_VARIABLE];
if (listener) {
  const pause = timers.setTimeout;
  timers.setTimeout = async <Value>(ms?: number, value?: Value, options?: object) => {
    // One that can be ended early is a time limit.
    if (options) return await pause(ms, value, options);
    const answer = await fetch(listener);
    await answer.arrayBuffer();
    return value as Value;
  };
  syncBuiltinESMExports();
}
