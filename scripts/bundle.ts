import { build, stop } from 'esbuild';

let running = 0;

/**
 * esbuild's `build`. Its process would stay for the next one, with 50 MB and forty wake-ups a second for as
 * long as Kelvo runs: it ends with the last one that is under way.
 */
export const bundle: typeof build = async (options) => {
  running += 1;
  try {
    return await build(options);
  } finally {
    running -= 1;
    if (running === 0) await stop();
  }
};
