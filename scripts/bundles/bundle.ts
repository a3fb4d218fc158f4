import { build, stop } from 'esbuild';

import { refuseNodeInPages } from './onlyInNode.ts';

let running = 0;

/**
 * esbuild's `build`. Its process would otherwise wait for the next build, with 50 MB and forty wake-ups
 * per second for as long as Kelvo runs. So it is stopped after the last build in progress.
 */
export const bundle: typeof build = async (options) => {
  running += 1;
  try {
    const { plugins = [] } = options;
    return await build({ ...options, plugins: [...plugins, refuseNodeInPages] });
  } finally {
    running -= 1;
    if (running === 0) await stop();
  }
};
