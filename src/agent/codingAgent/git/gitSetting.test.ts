/*
 * Passes settings with awkward characters to real git in both forms that `gitSetting.ts` makes,
 * the text of a file and a set of variables, and compares what git reads back.
 */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import { expect, it } from 'vitest';

import { gitOutput } from '../../../shared/git.ts';
import { newTestFolder } from '../../../shared/testFolder.ts';
import { settingText, settingVariables } from './gitSetting.ts';

it('git reads every setting as it was, from a file and from variables', async () => {
  const settings = [
    { key: 'user.name', value: '  Åse "the" Berg\\ # ; ' },
    { key: 'url.C:\\a "b"\t.c.insteadof', value: 'one\ntwo\tthree\r\u001b' },
    { key: 'core.bare', value: undefined },
  ];
  const folder = newTestFolder();
  const file = join(folder, 'config');
  await writeFile(file, settings.map(settingText).join(''));
  const asListed = settings.map(({ key, value }) =>
    value === undefined ? key : `${key}\n${value}`,
  );
  // With `-z`, git ends each entry with a NUL, so the split leaves an empty string at the end.
  expect((await gitOutput(folder, ['config', '--file', file, '--list', '-z'])).split('\0')).toEqual(
    [...asListed, ''],
  );

  const env = settingVariables(settings);
  // A key alone, like `core.bare` here, goes into its variable as `true`.
  for (const { key, value = 'true' } of settings) {
    expect(await gitOutput(folder, ['config', '-z', key], { env })).toBe(`${value}\0`);
  }
});
