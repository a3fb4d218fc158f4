/*
 * Tests warm-ups from end to end, with a real folder, database and repository, a scripted model
 * server and a stubbed tracker. `startMachine` wires them together; starting it again on the same
 * folder acts as a restart of the program. What the machine knows itself is checked as soon as
 * `warm` resolves, while the board's name and the digest are polled for. The tests share one model
 * server, so it is reset before each, and its answers must be queued before the warm-up that uses
 * them.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';

import { afterAll, beforeAll, beforeEach, expect, it, onTestFinished, vi } from 'vitest';

import { geminiAnswer, geminiFailures } from '../../../standins/models/gemini.ts';
import { HANG, startScriptedServer } from '../../../standins/models/scriptedServer.ts';
import { createDefaultRepositories } from '../../data/localRepoServer/repositories.ts';
import { createMemoryManager } from '../../data/memory/memoryManager.ts';
import { addProjectMemoryEntry } from '../../data/memory/projectMemory.ts';
import type { UserId } from '../../shared/ids.ts';
import { newTestFolder } from '../../shared/testFolder.ts';
import { newTestRepository } from '../../shared/testRepository.ts';
import type { JiraService } from '../connectors/clients/jira.ts';
import { createRepoServices } from '../tools/localRepoServices.ts';
import { createDefaultRepoDigestStore } from './repoDigestStore.ts';
import { createWarmedArchitectures } from './warmedArchitecture.ts';
import { createWarmUpForUser } from './warmUpForUser.ts';

/**
 * A request without a scripted answer hangs, so a test that scripts nothing sees the state in
 * which the digest is still pending.
 */
const model = await startScriptedServer({ usually: () => HANG });
beforeAll(() => void vi.stubEnv('GOOGLE_GEMINI_BASE_URL', model.url));
beforeEach(() => {
  model.reset();
  // Notes carry the day they were written, and the expected heads contain it. This fixes the date
  // only; timers keep running, which the polling needs.
  vi.setSystemTime('2026-06-02T10:00:00.000Z');
  vi.spyOn(console, 'log').mockReturnValue();
  vi.spyOn(console, 'warn').mockReturnValue();
});
afterAll(async () => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
  await model.close();
});

const CREDS = JSON.stringify({ apiKey: 'k', serviceUrl: 'acme', serviceEmail: 'm@a.test' });
const NOTES = 'Project notes (durable, from recent meetings):';
const digestAnswer = (archDigest: string) =>
  geminiAnswer({ text: JSON.stringify({ archDigest, repoMap: `Map of: ${archDigest}` }) });

type Projects = Awaited<ReturnType<JiraService['getMyProjects']>>;

/** A machine with one repository on which several people sign in. */
async function startMachine(projects: () => Promise<Projects>, userDataDir = newTestFolder()) {
  const repositories = createDefaultRepositories(userDataDir);
  // After a restart on the same folder the repository is already there. Adding another would
  // change the fingerprint, and the stored digest would no longer match.
  if ((await repositories.repoConfigService.listRepos()).length === 0) {
    const { folder } = await newTestRepository();
    await repositories.repoConfigService.addRepo(folder, 'shop');
  }
  const account = { tokenFor: async () => undefined };
  const memory = createMemoryManager({ userDataDir, webAppUrl: 'http://127.0.0.1:1', account });
  onTestFinished(() => memory.stopAll());
  // Read through getters, so a test can change the identity between two warm-ups; `env` can be
  // changed in the same way.
  const settings = { identity: '' };
  const env: Record<string, string> = {};
  const warmed = createWarmedArchitectures();
  const warm = createWarmUpForUser({
    warmed,
    repoServices: createRepoServices(repositories),
    digestStore: createDefaultRepoDigestStore(userDataDir),
    getMemory: () => memory,
    keyStore: { get: (slot) => (slot === 'jira' ? CREDS : slot === 'google' ? 'key' : null) },
    providerSettings: { get: () => 'google' },
    projectIdentitySettings: { get: () => settings.identity },
    jira: { getMyProjects: projects },
    env,
  });
  // Writes straight into the user's memory and starts no warm-up. The head shows the note only
  // once a warm-up writes again.
  const note = async (userId: UserId, content: string) => {
    const { store } = await memory.forUser(userId);
    await addProjectMemoryEntry(store, userId, 'decisions', { content, reason: '' });
  };
  return { userDataDir, repositories, memory, settings, env, warmed, warm, note };
}

const noProjects = async (): Promise<Projects> => ({ ok: true, projects: [] });
const hangs = () => new Promise<never>(() => undefined);

it('has the notes and the board immediately; the board’s name and the digest follow', async () => {
  // Does nothing until the tracker is asked, which puts the real resolver here. That has happened
  // by the time `warm` resolves, since the request starts just before.
  let answer = (_projects: Projects): void => undefined;
  const machine = await startMachine(() => new Promise((resolve) => (answer = resolve)));
  const { warm, warmed, note, userDataDir } = machine;
  await note('mira', 'QPX-1 before QPX-2');
  await warm('mira');
  // There is no digest yet, so the head consists of the notes alone and is short enough to equal
  // the longer `consultHead`.
  const head = `${NOTES}\n- [2026-06-02] QPX-1 before QPX-2`;
  expect(warmed.read('mira')).toMatchObject({
    head,
    consultHead: head,
    repoMap: '',
    identity: {
      origin: 'derived',
      dominant: { prefix: 'QPX', tickets: 2, lastSeen: '2026-06-02' },
    },
  });

  // The key is in lower case on purpose: it is converted before it is compared with the prefix
  // QPX.
  answer({ ok: true, projects: [{ key: 'qpx', name: 'Storefront' }] });
  await vi.waitFor(() => expect(warmed.read('mira').identity?.boardName).toBe('Storefront'));

  // The program ends while the model is working, so the next start asks again and stores the digest.
  await vi.waitFor(() => expect(model.requests).toHaveLength(1));
  model.script(digestAnswer('A shop.'));
  const later = await startMachine(noProjects, userDataDir);
  await later.warm('mira');
  const withDigest = { head: `A shop.\n${head}`, repoMap: 'Map of: A shop.' };
  await vi.waitFor(() => expect(later.warmed.read('mira')).toMatchObject(withDigest));
  const last = await startMachine(noProjects, userDataDir);
  await last.warm('mira');
  // No polling here: the digest comes from the folder and is part of the first write.
  expect(last.warmed.read('mira')).toMatchObject(withDigest);
});

it('keeps what belongs to different people separate', async () => {
  const { warm, warmed, note } = await startMachine(noProjects);
  await note('mira', 'Of Mira');
  await note('callum', 'Of Callum');
  await warm('mira');
  // Callum's note is stored, but nothing can be read for him before his own warm-up.
  expect(warmed.read('callum')).toEqual({ head: '', consultHead: '', repoMap: '', identity: null });
  await warm('callum');
  // Mira's meeting is written up after Callum has signed in.
  await note('mira', 'Written late');
  await warm('mira');
  expect(warmed.read('callum').head).toContain('Of Callum');
  expect(warmed.read('callum').head).not.toContain('Mira');
  expect(warmed.read('mira').head).toContain('Written late');
  expect(warmed.read(undefined).head).toBe('');
});

it('only the newest warm-up may write, however long an older one takes', async () => {
  // Collects a resolver for each tracker request, so the test decides when each is answered and
  // can count them.
  const answers: ((projects: Projects) => void)[] = [];
  const machine = await startMachine(() => new Promise((resolve) => answers.push(resolve)));
  const { warm, warmed, note, settings } = machine;
  await note('mira', 'QPX-1 QPX-2');
  await warm('mira');
  await vi.waitFor(() => expect(answers).toHaveLength(1));
  settings.identity = 'ABC — Checkout';
  await warm('mira');
  // Answers the first warm-up after the second has written. Its attempt to store "Storefront" must
  // be ignored.
  answers[0]?.({ ok: true, projects: [{ key: 'QPX', name: 'Storefront' }] });
  // The right outcome is that nothing changes, so there is nothing to poll for. The pause gives a
  // wrong write time to happen.
  await new Promise((resolve) => setTimeout(resolve, 20));
  expect(warmed.read('mira').identity).toMatchObject({ boardName: 'Checkout' });
  // The engineer's own line is never looked up.
  expect(answers).toHaveLength(1);
});

it('pays for one digest, even if several warm-ups need it while a model and a tracker hang', async () => {
  const { warm, warmed, note, userDataDir } = await startMachine(hangs);
  await note('mira', 'QPX-1 QPX-2');
  // The digest depends on the repositories and not on the user, so Callum's warm-up shares the one
  // that Mira's started.
  await Promise.all([warm('mira'), warm('mira'), warm('callum')]);
  await vi.waitFor(() => expect(model.requests).toHaveLength(1));
  await warm('mira');
  expect(warmed.read('mira').head).toContain('QPX-1');
  expect(model.requests).toHaveLength(1);
  await expect(readFile(join(userDataDir, 'kelvo-repo-digest.json'))).rejects.toThrow('ENOENT');
});

it('does not soon pay again for repositories that the model can’t summarise', async () => {
  const { warm, warmed, env, repositories } = await startMachine(noProjects);
  /** Until a digest has failed, the next warm-up waits for it instead of asking again. */
  const untilFailed = (times: number) =>
    vi.waitFor(() => {
      // Counts the warnings of the whole test so far, so the expected number rises with each
      // failed digest.
      const warnings = vi.mocked(console.warn).mock.calls.flat().map(String);
      expect(warnings.filter((text) => text.includes('no digest after'))).toHaveLength(times);
    });
  // An unreachable model costs nothing, so the next warm-up asks again.
  model.script(...Array.from({ length: 3 }, () => geminiFailures.blockedCountry()));
  await warm('mira');
  await untilFailed(1);
  // The model answers, but without a digest, and that counts as paid for. Each attempt makes three
  // requests, so the two attempts so far add up to six.
  model.script(...Array.from({ length: 3 }, () => geminiAnswer({ text: '{}' })));
  await warm('mira');
  await untilFailed(2);
  expect(model.requests).toHaveLength(6);
  await warm('mira');
  await warm('callum');
  // Leaves time for a request that should not come.
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(model.requests).toHaveLength(6);

  model.script(...Array.from({ length: 3 }, () => geminiAnswer({ text: '{}' })));
  // Seven hours exceed the six for which a vain attempt blocks the next. Only `Date` is faked,
  // because polling and the connection to the server need real timers.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 7 * 60 * 60_000 });
  onTestFinished(() => void vi.useRealTimers());
  await warm('mira');
  await untilFailed(3);
  expect(model.requests).toHaveLength(9);

  // Another model may succeed, and so may the same one with other repositories.
  env['KELVO_ENRICHMENT_MODEL'] = 'another';
  // Attempts are remembered by model and fingerprint, so the new model name has no entry and is
  // tried at once.
  model.script(...Array.from({ length: 3 }, () => geminiAnswer({ text: '{}' })));
  await warm('mira');
  await untilFailed(4);
  expect(model.requests).toHaveLength(12);
  // A second repository changes the fingerprint, so the same model may try again.
  await repositories.repoConfigService.addRepo((await newTestRepository()).folder, 'desk');
  model.script(digestAnswer('A shop and a desk.'));
  await warm('mira');
  await vi.waitFor(() => expect(warmed.read('mira').head).toBe('A shop and a desk.'));
});

it('works without the parts that fail, and never rejects', async () => {
  const { warm, warmed, note, memory } = await startMachine(() =>
    Promise.reject(new Error('down')),
  );
  await warm('');
  await warm('<userId>');
  await note('mira', 'QPX-1 QPX-2');
  const { db } = await memory.forUser('mira');
  // Looking for the identity now fails, and the warm-up goes on without one. The notes are still
  // readable.
  db.exec('DROP TABLE surfacing_cards');
  await warm('mira');
  expect(warmed.read('mira')).toMatchObject({ identity: null });
  expect(warmed.read('mira').head).toContain('QPX-1');
  // Whatever the next warm-up can no longer read, the head must still contain the notes.
  db.close();
  await warm('mira');
  expect(warmed.read('mira').head).toContain('QPX-1');
});
