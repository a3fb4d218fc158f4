/*
 * Builds one profile from awkward paths and checks its text, then tries the git pattern taken from
 * it on sample paths, without starting a sandbox.
 */
import { expect, test } from 'vitest';

import { sandboxProfile } from './sandbox.ts';

test('paths are correct in the profile, whatever characters they contain', () => {
  // Quotes and the backslash exercise string escaping; `++` and the dot in `.git` exercise pattern
  // escaping.
  const profile = sandboxProfile({
    worktree: '/w/a "b" \\c',
    gitCommonDir: '/src/c++/.git',
    commands: { engineersHome: '/Users/aase', home: '/h', tmp: '/t', macSuffix: 'kelvo-1' },
    systemTmp: '/private/var/folders/ab/c1/T',
  });
  expect(profile).toContain('(subpath "/private/var/folders/ab/c1/C/kelvo-1")');
  expect(profile).toContain(String.raw`(subpath "/w/a \"b\" \\c")`);
  const [, pattern = ''] = /\(regex "(.*?)"\)/.exec(profile) ?? [];
  const control = new RegExp(pattern.replaceAll('\\\\', '\\'));
  // `CommonDir` matches because each letter becomes a pair such as `[cC]`.
  const inside = [
    'hooks/pre-commit',
    'modules/a/b/config',
    'worktrees/x/gitdir',
    'worktrees/x/CommonDir',
    'worktrees/x',
    'info/attributes',
    'info',
  ];
  // Commits have to write the index and branches, even a branch named `config/x`; `configs` fails
  // at the closing `$`.
  const outside = ['index', 'refs/heads/config/x', 'worktrees/x/index', 'packed-refs', 'configs'];
  const matches = (path: string) => control.test(`/src/c++/.git/${path}`);
  expect([inside.filter(matches), outside.filter(matches)]).toEqual([inside, []]);
  expect(control.test('/src/c++/Xgit/config')).toBe(false);
});
