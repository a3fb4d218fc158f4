import { stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import { expect, test } from 'vitest';

import { runProgram } from '../../src/shared/runProgram.ts';
import { newTestFolder } from '../../src/shared/testFolder.ts';
import { writeToolPreload } from './standins.ts';

test('a tool that uses the stand-ins gets no key from the shell, even with other options for Node', async () => {
  const preload = join(newTestFolder(), 'preload.cjs');
  const folder = newTestFolder();
  await writeFile(preload, `console.log('led to', process.env.OPENAI_BASE_URL);`);
  const file = await writeToolPreload(preload, folder, {
    OPENAI_API_KEY: 'sample',
    OPENAI_BASE_URL: 'http://127.0.0.1:9/v1',
  });
  const own = {
    OPENAI_API_KEY: 'own',
    OPENAI_BASE_URL: 'https://vendor.example',
    NODE_OPTIONS: '--no-warnings',
  };
  const tool = ['--require', file, '--print', 'process.env.OPENAI_API_KEY'];
  const { stdout } = await runProgram(process.execPath, tool, { env: own, timeoutMs: 300_000 });
  expect(stdout).toBe('led to http://127.0.0.1:9/v1\nsample\n');
  expect((await stat(join(folder, 'standins.cjs'))).mode & 0o777).toBe(0o600);
});
