/*
 * Checks the text of the sandbox profile and the choice of the program that applies it, without
 * starting a sandbox, so it needs no Mac.
 */
import { expect, test } from 'vitest';

import { macFolders, sandboxProfile, sandboxProgram } from './profile.ts';

test('paths are correct in the profile, whatever characters they contain', () => {
  const profile = sandboxProfile({
    engineersHome: '/Users/aase',
    writable: [String.raw`/w/a "b" \c`],
    macFolders: macFolders('/private/var/folders/ab/c1/T', 'kelvo-1'),
  });
  // The second folder is derived from the temporary one: `T` at the end becomes its sibling `C`.
  expect(profile).toContain('(subpath "/private/var/folders/ab/c1/C/kelvo-1")');
  expect(profile).toContain(String.raw`(subpath "/w/a \"b\" \\c")`);
});

test('on a Mac, commands read only their own temporary files', () => {
  const tmp = '/private/var/folders/ab/c1/T';
  const own = macFolders(tmp, 'kelvo-1');
  const lines = sandboxProfile({ engineersHome: '/Users/aase', writable: ['/w'], macFolders: own });
  // Takes the first two matching lines, so the order counts too: the whole temporary folder is
  // closed before the commands' own part is named.
  const [closed, open] = lines.split('\n').filter((line) => /^\(\w+ file-read\* \(sub/.test(line));
  expect(closed).toBe(`(deny file-read* (subpath "/Users/aase") (subpath "${tmp}"))`);
  expect(open).toContain(`(subpath "${tmp}/kelvo-1")`);
});

test('only a development build accepts another sandbox', () => {
  const env = { KELVO_SANDBOX_EXEC: '/tmp/none' };
  // With `true`, the variable is ignored even though it is set.
  expect([
    sandboxProgram(false, env),
    sandboxProgram(true, env),
    sandboxProgram(false, {}),
  ]).toEqual(['/tmp/none', '/usr/bin/sandbox-exec', '/usr/bin/sandbox-exec']);
});
