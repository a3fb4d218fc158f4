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
for (const name of asked.length > 0 ? asked : known) {
  const { default: bench } = (await import(`./${name}.ts`)) as { default: Bench };
  await bench(printFigure);
}
process.exit(0);
