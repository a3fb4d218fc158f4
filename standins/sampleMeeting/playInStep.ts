import { syncBuiltinESMExports } from 'node:module';
import timers from 'node:timers/promises';

/** Contains the address at which the listener answers. */
export const LISTENER_VARIABLE = 'KELVO_SAMPLE_LISTENER_URL';

/**
 * Preloaded into a tool that plays a recorded meeting faster than real time. Each pause between two
 * pieces of audio lasts until the listener, which runs in another process, has answered a request.
 * Otherwise the listener would fall behind the meeting on a busy machine, and its answers would come
 * too late.
 */
const listener = process.env[LISTENER_VARIABLE];
if (listener) {
  const pause = timers.setTimeout;
  timers.setTimeout = async <Value>(ms?: number, value?: Value, options?: object) => {
    // A pause with options can be ended early, so it is a time limit.
    if (options) return await pause(ms, value, options);
    const answer = await fetch(listener);
    await answer.arrayBuffer();
    return value as Value;
  };
  syncBuiltinESMExports();
}
