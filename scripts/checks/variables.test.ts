import { readFileSync } from 'node:fs';
import { join } from 'node:path';

import { expect, test } from 'vitest';

import { projectFiles, ROOT } from './projectFiles.ts';

/**
 * Names that look like variables but aren't: lists, a word in a message, and what parts of the program
 * pass to each other.
 */
const NO_VARIABLES = [
  'KELVO_TOOLS',
  'KELVO_EXTENSION_IDS',
  'KELVO_BROWSE_SOCKET',
  'KELVO_SAMPLE_SERVICES_URL',
  'KELVO_JIRA',
  'KELVO_CONFLUENCE',
  'KELVO_LIVE_EVALS',
];

test('docs/variables.md lists every variable that the program reads', () => {
  const used = projectFiles('src/*.ts', ':!*.test.ts').flatMap(
    (file) => readFileSync(join(ROOT, file), 'utf8').match(/\bKELVO_[A-Z0-9_]+\b/g) ?? [],
  );
  const described = readFileSync(join(ROOT, 'docs/variables.md'), 'utf8');
  const missing = [...new Set(used)].filter(
    (name) => !NO_VARIABLES.includes(name) && !described.includes(`\`${name}\``),
  );
  expect(missing).toEqual([]);
});
