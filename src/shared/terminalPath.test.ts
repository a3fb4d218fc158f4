import { chmod, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import { expect, test } from 'vitest';

import { loginShellVariables } from './terminalPath.ts';
import { newTestFolder } from './testFolder.ts';

test('what the terminal’s start-up files set is found in the output of its start-up files', async () => {
  const shell = join(newTestFolder(), 'shell');
  await writeFile(
    shell,
    '#!/bin/bash\necho "Hello __END__"\nPATH="/my tools:$PATH" JAVA_HOME=/my/java LANG=nb_NO.UTF-8 GOPRIVATE=git.example XDG_CONFIG_HOME=/my/settings GIT_CONFIG_GLOBAL=\neval "$2"\necho bye\n',
  );
  await chmod(shell, 0o700);
  expect(await loginShellVariables(shell)).toEqual({
    PATH: `/my tools:${process.env['PATH']}`,
    JAVA_HOME: '/my/java',
    LANG: 'nb_NO.UTF-8',
    GOPRIVATE: 'git.example',
    XDG_CONFIG_HOME: '/my/settings',
  });
  expect(await loginShellVariables('/no/such/shell')).toEqual({});
});
