/*
 * Exercises the key store and the repository services on real files and a real git repository. The
 * first test follows credentials from a file and an environment object through the store to the
 * connectors. The second commits a few files, then searches, reads and lists them through the
 * services.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';

import { expect, test } from 'vitest';

import { newTestFolder } from '../../shared/testFolder.ts';
import { newTestRepository } from '../../shared/testRepository.ts';
import { createAbConnectors, createAbKeyStore, createAbRepoServices } from './liveSources.ts';

test('credentials come from the file, and the environment takes precedence', () => {
  const file = join(newTestFolder(), 'creds.json');
  const jira = { apiKey: 'key', serviceUrl: 'acme', serviceEmail: 'a@a.example' };
  writeFileSync(file, JSON.stringify({ slack: 'of-the-file', figma: null, jira }));
  const env = { KELVO_AB_SLACK: 'of-the-environment', KELVO_AB_FIGMA_FILE_KEY: '' };
  const store = createAbKeyStore(undefined, { ...env, KELVO_AB_CREDS_FILE: file });
  // The `null` for `figma` in the file counts as no value, so that name is absent here.
  expect(store.configured()).toEqual(['jira', 'slack']);
  expect(store.get('slack')).toBe('of-the-environment');
  // The store holds only text, so a nested object comes back as JSON.
  expect(JSON.parse(store.get('jira') ?? '')).toEqual(jira);
  expect(createAbConnectors(store).defaultFigmaFileKey).toBeUndefined();

  // Without its work tools, a run would look like a model that doesn't search. The error must not quote
  // the file.
  writeFileSync(file, '{"slack": "a-token"');
  // The `$` rules out anything after the reason, such as a parser message that repeats part of the
  // token.
  expect(() => createAbKeyStore(file, {})).toThrow(/not readable JSON: invalid syntax$/);
});

test('a working tree is searched like a connected repository, without its secrets', async () => {
  const repository = await newTestRepository();
  await repository.commit('Shop | first', { 'src/a.ts': 'order', 'src/a.md': 'order' });
  await repository.commit('Docs', { 'docs/a.ts': 'order', '.env': 'ORDER_KEY=order' });
  const services = await createAbRepoServices(repository.folder);
  const { lines } = await services.grep({
    pattern: 'order',
    outputMode: 'files_with_matches',
    path: 'src',
    glob: '*.ts',
  });
  // The glob drops `src/a.md`, the path drops `docs/a.ts`, and `.env` fits neither.
  expect(lines).toEqual(['src/a.ts']);
  await expect(services.readFile('local', '.env')).rejects.toThrow();
  await expect(services.readFile('local', '../x')).rejects.toThrow();
  const { commits } = await services.getCommits('local', { path: 'src' });
  // The second commit touches nothing under `src`, so the path filter leaves it out.
  expect(commits.map(({ message }) => message)).toEqual(['Shop | first']);
  await expect(createAbRepoServices(newTestFolder())).rejects.toThrow('not a git working tree');
});
