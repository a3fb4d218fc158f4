/*
 * Starts Node with the written module and looks at the environment twice: while the inner preload
 * runs, and afterwards in the tool's own code.
 */
import { stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import { expect, test } from 'vitest';

import { runProgram } from '../../src/shared/runProgram.ts';
import { newTestFolder } from '../../src/shared/testFolder.ts';
import { writeToolPreload } from './standins.ts';

test("a tool that uses the stand-ins gets the shell's speaker model but none of its keys, even with other options for Node", async () => {
  // The module and the link to it are both called `standins.cjs`, so the preload and the module
  // need separate folders.
  const preload = join(newTestFolder(), 'preload.cjs');
  const folder = newTestFolder();
  await writeFile(
    preload,
    `const { OPENAI_BASE_URL, KELVO_TITANET_MODEL, KELVO_SANDBOX_EXEC } = process.env;
    console.log(OPENAI_BASE_URL, KELVO_TITANET_MODEL, KELVO_SANDBOX_EXEC);`,
  );
  const file = await writeToolPreload(
    preload,
    folder,
    { OPENAI_API_KEY: 'sample', OPENAI_BASE_URL: 'http://127.0.0.1:9/v1' },
    { KELVO_TITANET_MODEL: 'usual.onnx', KELVO_SANDBOX_EXEC: 'usual-sandbox' },
  );
  // The key and the address must lose to the given variables, while the model must win over its
  // default. `KELVO_SANDBOX_EXEC` is left out, so its default applies.
  const own = {
    OPENAI_API_KEY: 'own',
    OPENAI_BASE_URL: 'https://vendor.example',
    KELVO_TITANET_MODEL: 'own.onnx',
    NODE_OPTIONS: '--no-warnings',
  };
  const tool = ['--require', file, '--print', 'process.env.OPENAI_API_KEY'];
  const { stdout } = await runProgram(process.execPath, tool, { env: own, timeoutMs: 300_000 });
  expect(stdout).toBe('http://127.0.0.1:9/v1 own.onnx usual-sandbox\nsample\n');
  // The mask keeps only the permission bits.
  expect((await stat(join(folder, 'standins.cjs'))).mode & 0o777).toBe(0o600);
});
