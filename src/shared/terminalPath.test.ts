import { chmod, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import { expect, test } from 'vitest';

import { loginShellPath } from './terminalPath.ts';
import { newTestFolder } from './testFolder.ts';

test('the terminal’s search path is found in the output of its start-up files', async () => {
  const shell = join(newTestFolder(), 'shell');
  await writeFile(
    shell,
    '#!/bin/bash\necho "Hello __END__"\nPATH="/my tools:$PATH"\neval "$2"\necho bye\n',
  );
  await chmod(shell, 0o700);
  expect(await loginShellPath(shell)).toBe(`/my tools:${process.env['PATH']}`);
  expect(await loginShellPath('/no/such/shell')).toBeUndefined();
});
