/*
 * Three report files are made but only the last two write, so two names on disk show that nothing
 * is reserved until a file's path is first read.
 */
import { readdirSync } from 'node:fs';
import { join } from 'node:path';

import { expect, test } from 'vitest';

import { newTestFolder } from '../../shared/testFolder.ts';
import { newReportFile } from './reportFile.ts';

test('two runs that start together write two reports, and a run that never writes leaves none', async () => {
  const folder = join(newTestFolder(), 'reports');
  const files = [1, 2, 3].map(() => newReportFile(folder, 'of/a model'));
  await Promise.all(files.slice(1).map((file) => file.write({})));
  expect(readdirSync(folder).toSorted()).toEqual(['of-a-model-2.json', 'of-a-model.json']);
});
