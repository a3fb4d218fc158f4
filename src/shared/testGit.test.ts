import { expect, test } from 'vitest';

import { newTestFolder } from './testFolder.ts';
import { testGit } from './testGit.ts';

test('git gets every argument as it is, and its failure is the test’s', async () => {
  const folder = newTestFolder();
  const value = ` blå 'x' "$HOME" \`id\`\n;\\`;
  await testGit(folder, ['init', '-q']);
  await testGit(folder, ['config', 'a.b', value]);
  expect(await testGit(folder, ['config', '-z', 'a.b'])).toBe(`${value}\0`);
  const env = { GIT_DIR: '/nowhere' };
  await expect(testGit(folder, ['log'], { env })).rejects.toThrow('not a git repository');
  await expect(testGit(folder, ['config', 'a.c'])).rejects.toThrow('git ended with code 1');
  await expect(testGit(`${folder}/gone`, ['log'])).rejects.toThrow('gone');
  expect(await testGit(folder, ['config', '--get', 'a.b'])).toContain('blå');
});
