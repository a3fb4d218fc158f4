import { cpSync, mkdtempSync } from 'node:fs';
import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';

import { inject } from 'vitest';

import { newTestFolder } from './testFolder.ts';
import { testGit } from './testGit.ts';

/** A git repository for the current test. */
export interface TestRepository {
  readonly folder: string;
  git(...args: string[]): Promise<string>;
  /** Writes files by their paths, without committing. */
  write(files: Readonly<Record<string, string | Uint8Array>>): Promise<void>;
  /** Writes the files and commits everything. */
  commit(message: string, files?: Readonly<Record<string, string | Uint8Array>>): Promise<void>;
}

/** Returns an empty repository. */
export const newTestRepository = testRepositories(() => Promise.resolve());

/**
 * Returns a function that makes repositories which are all as `prepare` leaves them. Only the first one
 * is made by git. Each test gets a copy, because that takes a fraction of the time.
 */
export function testRepositories(
  prepare: (repository: TestRepository) => Promise<void>,
): (folder?: string) => Promise<TestRepository> {
  let original: Promise<string> | undefined;
  const makeOriginal = async () => {
    const repository = repositoryIn(mkdtempSync(join(inject('buildFolder'), 'repository-')));
    await repository.git('init', '-q', '-b', 'main');
    await prepare(repository);
    return repository.folder;
  };
  return async (folder = newTestFolder()) => {
    cpSync(await (original ??= makeOriginal()), folder, {
      recursive: true,
      verbatimSymlinks: true,
    });
    return repositoryIn(folder);
  };
}

function repositoryIn(folder: string): TestRepository {
  const author = ['-c', 'user.name=Åse Berg', '-c', 'user.email=aase@example.com'];
  // Each commit would start another git, which looks for maintenance that so few commits never need.
  const settings = [...author, '-c', 'maintenance.auto=false'];
  const git = (...args: string[]) => testGit(folder, [...settings, ...args]);
  const write = async (files: Readonly<Record<string, string | Uint8Array>>) => {
    for (const [path, content] of Object.entries(files)) {
      await mkdir(dirname(join(folder, path)), { recursive: true });
      await writeFile(join(folder, path), content);
    }
  };
  return {
    folder,
    git,
    write,
    async commit(message, files = {}) {
      await write(files);
      await git('add', '--all', '--force');
      await git('commit', '-q', '--allow-empty', '-m', message);
    },
  };
}
