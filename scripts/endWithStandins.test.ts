/*
 * Starts a process that spawns the program with the same output, kills the first with a signal it
 * can't handle, and waits for that output to close.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';

import { expect, test } from 'vitest';

const PRELOADED = join(import.meta.dirname, 'endWithStandins.ts');

test('the program ends with what started it, even if that was killed', async () => {
  const program = ['--import', 'tsx', '--import', PRELOADED, '--eval'];
  // The interval would keep the program running forever, so the output only ends if the preloaded
  // file stops it.
  const runs = `console.log('started'); setInterval(() => undefined, 1000);`;
  const starts = `require('node:child_process').spawn(process.execPath, ${JSON.stringify([...program, runs])}, { stdio: 'inherit' });`;
  const starter = spawn(process.execPath, ['--eval', starts], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  expect(String(await once(starter.stdout, 'data'))).toBe('started\n');
  starter.kill('SIGKILL');
  // The program has the same output.
  await once(starter.stdout, 'end');
});
