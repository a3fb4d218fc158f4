import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import { expect, onTestFinished, test } from 'vitest';

import { HAS_SANDBOX, newTestHome, testSandbox } from '../../../../standins/sandbox/testSandbox.ts';
import { makeUnguardedSandbox } from '../../../../standins/sandbox/unguardedSandbox.ts';
import { newTestFolder } from '../../../shared/testFolder.ts';
import { makeRunFolders } from './runFolders.ts';
import { openSandbox } from './runSandbox.ts';

async function open(sandboxExec: string) {
  const home = newTestHome();
  await writeFile(join(home, 'secret'), 'secret');
  const folders = await makeRunFolders(home, join(home, 'src/shop'), join(home, 'x/blåbær'));
  const git = { config: '[user]\nname = Åse Berg\nemail = aase@example.com\n', files: [] };
  const sandbox = await openSandbox({ folders, lent: [], git, sandboxExec });
  onTestFinished(() => sandbox.close());
  return sandbox;
}

const KINDS = [
  ['the real sandbox', HAS_SANDBOX, testSandbox],
  ['the tests’ unguarded one', true, () => makeUnguardedSandbox(newTestFolder())],
  ['none', true, () => Promise.resolve('/no/such/program')],
] as const;

for (const [kind, isThere, sandboxExec] of KINDS) {
  test.skipIf(!isThere)(`scripts get and return any bytes: ${kind}`, async () => {
    const { run, folders } = await open(await sandboxExec());
    const bytes = Buffer.from(Array.from({ length: 3_000_000 }, (_, at) => (at * at) % 256));
    const all = await run('cat; printf %s "$1$X" >&2; exit 7', {
      input: bytes,
      args: ['a \n"\'\\$'],
      env: { X: ' $(x)' },
    });
    expect([all.code, all.stderr, all.stdout.equals(bytes)]).toEqual([7, 'a \n"\'\\$ $(x)', true]);
    const next = await run('pwd; git config user.name; cat');
    expect(next).toEqual({
      code: 0,
      stdout: Buffer.from(`${folders.copy}\nÅse Berg\n`),
      stderr: '',
    });
  });
}

test('without a sandbox, no command runs', async () => {
  const { runCommand, isGuarded } = await open('/no/such/program');
  const result = await runCommand('echo ran', { timeoutMs: 60_000 });
  expect([isGuarded, result]).toMatchObject([false, { code: null, stdout: '', reason: 'missing' }]);
});
