/*
 * Runs the benches named on the command line, or all those found in this folder. A single name is
 * imported and run right here, while several make the script fork itself once for each name, in
 * turn.
 */
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { readdir } from 'node:fs/promises';

import { type Bench, printFigure } from './report.ts';

const NOT_BENCHES = ['run.ts', 'report.ts'];

const files = await readdir(import.meta.dirname);
const known = files
  .filter((file) => file.endsWith('.ts') && !NOT_BENCHES.includes(file))
  .map((file) => file.slice(0, -'.ts'.length));
const asked = process.argv.slice(2);
const unknown = asked.filter((name) => !known.includes(name));
if (unknown.length > 0) {
  console.error(`Unknown bench: ${unknown.join(', ')}. Available: ${known.join(', ')}`);
  process.exit(2);
}
const names = asked.length > 0 ? asked : known;
if (names.length === 1) {
  const { default: bench } = (await import(`./${names[0]}.ts`)) as { default: Bench };
  await bench(printFigure);
  // Exits explicitly, so that handles a bench left open can't keep the process alive.
  process.exit(0);
}
// Each in a process of its own, or the figures for memory would include what earlier benches needed.
for (const name of names) {
  const [code] = (await once(fork(import.meta.filename, [name]), 'exit')) as [number | null];
  // The first failure ends the whole run. A child killed by a signal has the code null, which
  // becomes 1.
  if (code !== 0) process.exit(code ?? 1);
}
