import { openDump } from '../../src/devTools/recordings/captureDumpReader.ts';

/** Reports to its parent how much memory a process needs at most to read each window of a dump. */
const [, , path = ''] = process.argv;
const dump = openDump(path);
for (const window of dump.windows) {
  if (!dump.read(window).audioWavBase64) throw new Error('a window has no audio');
}
process.send?.(dump.windows.length > 0 ? process.resourceUsage().maxRSS * 1024 : Number.NaN);
