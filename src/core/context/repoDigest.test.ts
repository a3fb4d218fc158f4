/*
 * These tests cover building a digest with a model and keeping it on disk. The first group
 * connects real temporary repositories, replaces the model with a queue of scripted replies, and
 * checks both the prompt sent and the number of calls. The second group passes its own build
 * functions to the store, to control which build ends first and which one fails. Files are written
 * to temporary folders, so a second store on the same folder stands for a restart.
 */
import { readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';

import { createDefaultRepositories } from '../../data/localRepoServer/repositories.ts';
import { newTestFolder } from '../../shared/testFolder.ts';
import { newTestRepository } from '../../shared/testRepository.ts';
import type { CompletionCall } from '../providers/contracts.ts';
import { AnswerInterrupted } from '../providers/noAnswer.ts';
import { createRepoServices } from '../tools/localRepoServices.ts';
import { buildRepoDigest } from './repoDigest.ts';
import { createDefaultRepoDigestStore, repoFingerprint } from './repoDigestStore.ts';

beforeEach(() => {
  vi.spyOn(console, 'log').mockReturnValue();
  vi.spyOn(console, 'warn').mockReturnValue();
});
afterEach(() => void vi.restoreAllMocks());

const DIGEST = { archDigest: 'A shop.', repoMap: 'src/orders: orders' };

/**
 * Each argument becomes a repository of its own, holding the given files by path. They are named
 * repo-1, repo-2 and so on, in the order given.
 */
async function connected(...files: Record<string, string>[]) {
  const repositories = createDefaultRepositories(newTestFolder());
  for (const [n, content] of files.entries()) {
    const repository = await newTestRepository();
    await repository.write(content);
    await repositories.repoConfigService.addRepo(repository.folder, `repo-${n + 1}`);
  }
  return createRepoServices(repositories);
}

/** Returns each reply in turn. An error is thrown. */
function modelThatSays(...replies: (string | Error)[]) {
  // A call beyond the scripted replies throws, but the code under test catches that as a failed
  // attempt. Tests that care about the number of calls therefore have to check it themselves.
  return vi.fn(async (_call: CompletionCall) => {
    const reply = replies.shift() ?? new Error('no reply left');
    if (reply instanceof Error) throw reply;
    return reply;
  });
}

describe('the digest of the repositories', () => {
  it('is made from all folders, and from the first repository’s own description', async () => {
    const services = await connected(
      {
        'README.md': `Orders ${'x'.repeat(5000)}`,
        'package.json': '{}',
        'src/orders/retry/deep/deeper.ts': '',
        'src/orders/node_modules/left/out.js': '',
        '.github/workflows/ci.yml': '',
      },
      { 'README.md': 'Second', 'app/main.py': '' },
      { 'README.md': 'Third' },
    );
    const [repo1, repo2, gone] = await services.listRepos();
    // The folder disappears after the repository was connected. Its name must stay in the list,
    // while its folder section is left out.
    await rm(gone!.path, { recursive: true });
    // One part with text is enough for a valid digest, so the blank map becomes an empty string
    // instead of causing another attempt.
    const llm = modelThatSays(JSON.stringify({ archDigest: ' A shop. ', repoMap: ' ' }));
    expect(await buildRepoDigest(services, llm)).toEqual({ archDigest: 'A shop.', repoMap: '' });

    const prompt = llm.mock.calls[0]?.[0].prompt;
    // The folder four levels down, node_modules and .github are missing from the tree. The README
    // is cut to 4000 characters, the 7 of its first word and space plus 3993. The missing
    // tsconfig.json is skipped, and the README files of the other repositories aren't read.
    expect(prompt).toContain(
      [
        'Repositories:',
        `- repo-1 (id: ${repo1?.id}, branch: main)`,
        `- repo-2 (id: ${repo2?.id}, branch: main)`,
        `- repo-3 (id: ${gone?.id}, branch: main)`,
        '',
        'Source directory structure of repo-1 (build output excluded):',
        '.',
        'src',
        'src/orders',
        'src/orders/retry',
        '',
        'Source directory structure of repo-2 (build output excluded):',
        '.',
        'app',
        '',
        'repo-1/package.json:',
        '{}',
        '',
        'repo-1/README.md:',
        `Orders ${'x'.repeat(3993)}`,
        '',
        'Produce the architecture digest',
      ].join('\n'),
    );
  });

  it('knows every part of a large repository', async () => {
    // Makes 208 files in 26 top folders, aaaa to zzzz, with 8 subfolders each. Their paths exceed
    // the 8000 characters allowed for folders, so zzzz survives only if the top folders are listed
    // before the deeper ones.
    const files = Array.from({ length: 26 * 8 }, (_, n) => {
      const part = String.fromCodePoint(97 + (n % 26)).repeat(4);
      return [`${part}/module-with-a-rather-long-name-${n}/index.ts`, ''];
    });
    const llm = modelThatSays(JSON.stringify(DIGEST));
    await buildRepoDigest(await connected(Object.fromEntries(files)), llm);
    const prompt = llm.mock.calls[0]?.[0].prompt ?? '';
    expect(prompt).toContain('\nzzzz\n');
    expect(prompt.length).toBeLessThan(9000);
  });

  it('uses the first valid reply of up to three', async () => {
    const services = await connected({ 'README.md': 'Orders' });
    // The first reply is cut off JSON. The second parses, but has a blank text and a number where
    // text is needed.
    const unusable = ['{"archDigest": "cut', JSON.stringify({ archDigest: ' ', repoMap: 7 })];
    const third = modelThatSays(...unusable, JSON.stringify(DIGEST));
    expect(await buildRepoDigest(services, third)).toEqual(DIGEST);
    // The error uses up the third attempt, so the valid fourth reply is never asked for. The
    // result is null and not undefined, because the model had already replied.
    const never = modelThatSays(...unusable, new Error('down'), JSON.stringify(DIGEST));
    expect(await buildRepoDigest(services, never)).toBeNull();
    expect(never).toHaveBeenCalledTimes(3);
  });

  // The first error is recognised by its class, the second by how its message is classified.
  // Either ends the loop at once, where an ordinary error would lead to another attempt.
  it.each([new AnswerInterrupted('max_tokens'), new Error('This operation was aborted')])(
    'asks only once if the model doesn’t come to an end: %s',
    async (endless) => {
      const llm = modelThatSays(endless);
      expect(await buildRepoDigest(await connected({}), llm)).toBeNull();
      expect(llm).toHaveBeenCalledTimes(1);
    },
  );

  it('asks no model if there is nothing to summarise', async () => {
    const llm = modelThatSays();
    // Undefined means that no model reply was received, unlike null, which means that one was paid
    // for without a usable result.
    expect(await buildRepoDigest(await connected(), llm)).toBeUndefined();
    expect(llm).not.toHaveBeenCalled();
  });
});

describe('the stored digest', () => {
  it('is built once for everybody who asks in the meantime, and survives a restart', async () => {
    const folder = newTestFolder();
    const store = createDefaultRepoDigestStore(folder);
    const build = vi.fn(async () => DIGEST);
    // The second call comes while the first build is pending and has the same fingerprint, so it
    // waits for the same promise and gets the very same object.
    const [one, other] = await Promise.all([store.renew('a@', build), store.renew('a@', build)]);
    expect(one).toEqual({ ...DIGEST, builtAt: expect.any(Number) as number, fingerprint: 'a@' });
    expect(other).toBe(one);
    expect(build).toHaveBeenCalledTimes(1);
    expect(await createDefaultRepoDigestStore(folder).load()).toEqual(one);
  });

  it('is not replaced by an earlier build that ends later, nor by one that failed', async () => {
    const store = createDefaultRepoDigestStore(newTestFolder());
    // Replaced as soon as the first build starts, because a promise runs its executor at once.
    // Calling it later ends that build at a chosen moment.
    let endFirst = (_digest: typeof DIGEST): void => undefined;
    const first = store.renew('main', () => new Promise((resolve) => (endFirst = resolve)));
    // The other fingerprint makes this the newest build, so the first one may no longer save its
    // result, though its caller still receives it.
    await store.renew('branch', async () => DIGEST);
    endFirst(DIGEST);
    expect(await first).toMatchObject({ fingerprint: 'main' });
    // The error reaches the caller and the pending build is forgotten, so the next call for main
    // starts anew. That one resolves to undefined, which isn't saved either.
    await expect(store.renew('main', () => Promise.reject(new Error('down')))).rejects.toThrow();
    await store.renew('main', async () => undefined);
    expect(await store.load()).toMatchObject({ fingerprint: 'branch' });
  });

  it.each([
    '{"archDigest": "cut',
    '[]',
    JSON.stringify({ ...DIGEST, builtAt: '1', fingerprint: '' }),
  ])('returns undefined for a file with %s, and can replace it', async (damaged) => {
    const folder = newTestFolder();
    // Must be the same file name that the default store uses, or the damaged file would never be
    // read.
    const path = join(folder, 'kelvo-repo-digest.json');
    await writeFile(path, damaged);
    const store = createDefaultRepoDigestStore(folder);
    expect(await store.load()).toBeUndefined();
    await store.renew('a@', async () => DIGEST);
    expect(JSON.parse(await readFile(path, 'utf8'))).toMatchObject(DIGEST);
  });

  it('depends on the repositories and their branches, but not on their order', () => {
    const repo = (id: string, currentBranch?: string) => ({
      id,
      name: id,
      path: id,
      addedAt: '',
      ...(currentBranch && { currentBranch }),
    });
    // The repository without a branch ends in a bare @, and the parts are sorted before they are
    // joined.
    expect(repoFingerprint([repo('b', 'main'), repo('a')])).toBe('a@|b@main');
    expect(repoFingerprint([])).toBe('');
  });
});
