/*
 * Runs the file service on real files in a new temporary folder for each test, connected under the
 * id "a". The tests cover the selection of lines, the refusals with their exact messages, and the
 * shape and order of the folder tree. Expected messages are literal text because callers tell
 * problems apart by them.
 */
import { execFileSync } from 'node:child_process';
import { mkdir, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import { beforeEach, expect, it } from 'vitest';

import { newTestFolder } from '../../../shared/testFolder.ts';
import { createFileService, type FileService, type TreeNode } from './fileService.ts';
import { testRepos } from './testRepos.ts';

let folder: string;
let files: FileService;

// A new folder for each test keeps the files of one test out of another's tree listing.
beforeEach(() => {
  folder = newTestFolder();
  files = createFileService(testRepos({ a: folder }));
});

it('reads lines of a text file', async () => {
  await mkdir(join(folder, 'src'));
  await writeFile(join(folder, 'src/blå.tsx'), 'én\r\nto\ntre\n');
  await symlink('src/blå.tsx', join(folder, 'link.py'));
  // The final line feed makes a fourth, empty line. The size counts bytes, not characters: é takes
  // two, so the three lines take 5 + 3 + 4 = 12. The path comes back as requested, with its "..".
  const whole = {
    repoId: 'a',
    path: 'src/../src/blå.tsx',
    content: 'én\r\nto\ntre\n',
    language: 'typescript',
    totalLines: 4,
    startLine: 1,
    endLine: 4,
    encoding: 'utf-8',
    size: 12,
  };
  expect(await files.readFile('a', whole.path)).toEqual(whole);
  // Zero counts as not given, and ends beyond the file are cut to it. An end before the start
  // selects nothing. The end of -2 must be raised to 0 for the slice, since slice(0, -2) would
  // return the first two lines.
  for (const [start, end, content, startLine, endLine] of [
    [2, 3, 'to\ntre', 2, 3],
    [0, 0, whole.content, 1, 4],
    [-5, 1, 'én\r', 1, 1],
    [3, 999, 'tre\n', 3, 4],
    [3, 2, '', 3, 2],
    [1, -2, '', 1, -2],
  ] as const) {
    // The label follows the requested name, link.py, although the link leads to a .tsx file.
    const slice = { content, startLine, endLine, language: 'python', totalLines: 4 };
    expect(await files.readFile('a', 'link.py', start, end)).toMatchObject(slice);
  }
});

it('says in fixed words why a file isn’t read', async () => {
  // The check for binary content covers the first 8,192 bytes, positions 0 to 8,191. A zero at
  // 8,191 is thus the last one noticed, and one at 8,192 goes unnoticed.
  const zeroAt = (position: number) => Buffer.from(`${'a'.repeat(position)}\0`);
  await mkdir(join(folder, 'src'));
  await writeFile(join(folder, 'large'), 'a'.repeat(1_048_577));
  await writeFile(join(folder, 'largest'), 'a'.repeat(1_048_576));
  await writeFile(join(folder, 'binary'), zeroAt(8_191));
  await writeFile(join(folder, 'late-zero'), zeroAt(8_192));
  await writeFile(join(folder, '.env'), 'KEY=1');
  await writeFile(join(folder, '.env.example'), 'KEY=');
  // Node has no function for creating a named pipe, so the system's command does it.
  execFileSync('mkfifo', [join(folder, 'pipe')]);
  for (const [path, message] of [
    ['gone', 'File not found'],
    ['src', 'Path is a directory, not a file'],
    ['pipe', 'Path is not a regular file'],
    ['large', 'File too large: 1048577 bytes (max 1048576)'],
    ['binary', 'Cannot read binary file'],
    ['.env', 'secret-bearing file is blocked'],
    ['../x', 'path must be inside the repository'],
  ] as const) {
    await expect(files.readFile('a', path), path).rejects.toThrow(message);
  }
  await expect(files.readFile('b', 'x')).rejects.toThrow('Repository not found');
  // These lie just on the accepted side: exactly the maximum size, a zero just past the checked
  // bytes, and an example file that isn't blocked as .env is.
  for (const path of ['largest', 'late-zero', '.env.example']) {
    expect(await files.readFile('a', path)).toMatchObject({ totalLines: 1 });
  }
});

it('lists folders as a tree of limited depth', async () => {
  for (const path of ['src/deep/deeper', 'node_modules/x', '.git', 'dist-server']) {
    await mkdir(join(folder, path), { recursive: true });
  }
  for (const path of ['b.ts', 'Ærlig.md', 'a.ts', '.env', '.hidden', 'src/x.ts', 'src/deep/y.ts']) {
    await writeFile(join(folder, path), '123');
  }
  // A directory entry for a symbolic link is neither a file nor a directory, so the tree leaves it
  // out.
  await symlink('src', join(folder, 'link'));

  const { tree } = await files.getTree('a');
  // The default depth of 2 lists the root and src, but not the inside of deep, which therefore
  // appears as a plain name. The collator puts Æ between a and b.
  expect(names(tree)).toEqual([
    'dist-server',
    ['src', 'deep', 'x.ts'],
    '.env',
    'a.ts',
    'Ærlig.md',
    'b.ts',
  ]);
  expect(tree).toMatchObject({ type: 'directory', path: '.' });
  // A depth of 50 is cut to the maximum. Paths stay relative to the repository even when the tree
  // starts further down.
  const inner = await files.getTree('a', 'src/deep', 50);
  expect(inner).toMatchObject({ path: 'src/deep', tree: { name: 'deep', path: 'src/deep' } });
  expect(inner.tree).toMatchObject({
    children: [{ name: 'deeper' }, { path: 'src/deep/y.ts', size: 3 }],
  });
  expect((await files.getTree('a', '', 0)).tree).toMatchObject({ children: [] });
  await expect(files.getTree('a', 'a.ts')).rejects.toThrow('Path is not a directory');
  await expect(files.getTree('a', 'gone')).rejects.toThrow('Path not found');
  await expect(files.getTree('a', '.git')).rejects.toThrow('secret-bearing file is blocked');
});

/** Returns a folder's names. One with children becomes a list that starts with its own name. */
function names(node: TreeNode): unknown[] {
  // A folder that is empty or at the depth limit looks the same as a file in the result.
  const children = node.type === 'directory' ? node.children : [];
  return children.map((child) => {
    const inside = names(child);
    return inside.length > 0 ? [child.name, ...inside] : child.name;
  });
}
