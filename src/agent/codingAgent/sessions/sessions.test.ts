/*
 * Takes coding sessions from the request to their deletion, with git repositories on disk and runs
 * that the tests steer by hand. A test builds its world with `setUpSessions`, prepares and starts
 * a session, feeds its run steps, costs or questions, and ends it. Then it compares the stored
 * record, the view, the posted events and what git has. A run's end is handled in the background,
 * so `until` or `run(index)` has to come before such checks. Handing an earlier world to
 * `setUpSessions` plays the next start of the program on the same data.
 */
import { existsSync } from 'node:fs';
import { mkdir, readFile, rename, rm, utimes, writeFile } from 'node:fs/promises';
import { basename, join, relative } from 'node:path';

import { afterEach, beforeEach, expect, test, vi } from 'vitest';

import { DISK_FULL } from '../../../shared/diskFull.ts';
import { newTestFolder } from '../../../shared/testFolder.ts';
import { testGit } from '../../../shared/testGit.ts';
import type { CodingStepEvent } from '../record/codingStep.ts';
import { MACHINE } from '../record/engineerName.ts';
import { setUpSessions } from './testSetUp.ts';

let errors: ReturnType<typeof vi.spyOn>;
beforeEach(() => {
  vi.spyOn(console, 'log').mockReturnValue();
  vi.spyOn(console, 'warn').mockReturnValue();
  errors = vi.spyOn(console, 'error').mockReturnValue();
});
afterEach(() => {
  // Some failures, such as a session log that can't be written or sessions that can't be saved,
  // are swallowed and only reach `console.error`. Without this check, a test could pass in spite
  // of them.
  expect(errors).not.toHaveBeenCalled();
  vi.restoreAllMocks();
});

/**
 * The time is fixed, so a step that has been through the log can be compared with a new call that
 * has the same number.
 */
const step = (seq: number, text = 'Hello'): CodingStepEvent => ({
  type: 'message',
  text,
  seq,
  at: '2026-05-04T08:00:00.000Z',
});

test('a ticket gets a worktree with its own branch, and the checkout stays unchanged', async () => {
  const { prepare, sessions, store, run, workspace, repository, until, postedTypes, ...world } =
    await setUpSessions();
  // This change must not get into the worktree, which starts from the commit, and it must still be
  // there at the end.
  await repository.write({ 'a.txt': 'not committed yet\n' });
  // The key arrives in lower case with blanks around it. The record's form is QPX-7, and the
  // worktree uses qpx-7. The summary keeps its two spaces here, but the session's title further
  // down has only one.
  expect(await prepare({ ticketKey: ' qpx-7 ' })).toEqual({
    ref: 's1',
    request: 'Fix the footer',
    ticketKey: 'QPX-7',
    ticketSummary: 'The  footer',
    target: 'repo',
    targetName: repository.folder.split('/').at(-1),
    baseBranch: 'main',
    worktree: 'qpx-7',
    brief: expect.stringMatching(/^I'll work on QPX-7 in a new worktree/) as string,
    problem: null,
  });
  // The second click finds that the first one has done the work.
  await Promise.all([sessions.start('s1', 'aase'), sessions.start('s1', 'aase')]);
  // `startSeq` is the number of the last step in the log when the run begins. Here that is the
  // request itself, step 1, so the run's own first step is number 2.
  const work = await run(0);
  expect(work).toMatchObject({ request: 'Fix the footer', ticketKey: 'QPX-7', startSeq: 1 });
  expect(work.resume).toBeUndefined();
  // Two clicks, but one hold: a second one would keep the count above zero after the run has
  // ended.
  expect(world.awake.holds).toBe(1);
  const folder = join(workspace, 'worktrees', repository.folder.split('/').at(-1)!, 'qpx-7');
  expect(work.worktree).toBe(folder);
  expect(await readFile(join(folder, 'a.txt'), 'utf8')).toBe('a\n');

  await writeFile(join(folder, 'b.txt'), 'b\n');
  // The identity is given with the command, so that the commit doesn't depend on the git settings
  // of the machine that runs the test.
  const inWorktree = ['-C', folder, '-c', 'user.name=K', '-c', 'user.email=k@example.com'];
  await repository.git(...inWorktree, 'add', '-A');
  await repository.git(...inWorktree, 'commit', '-q', '-m', 'b');
  work.onEvent(step(2));
  // The cost so far is stored while the run is still going. The 0.5 that the run ends with
  // replaces it; if it were added, the record would show 0.75 below.
  work.onCost?.(0.25);
  expect(store.session('s1')).toMatchObject({ state: 'running', costUsd: 0.25 });
  await work.onTurn({ steps: [{ kind: 'message', text: 'Hello' }] });
  work.end({ lastSeq: 2 });
  await until(() => !sessions.isActive());
  expect(await sessions.view('s1')).toMatchObject({
    running: false,
    events: [{ type: 'input', text: 'Fix the footer', seq: 1 }, step(2)],
    record: { state: 'review', costUsd: 0.5, lastSeq: 2, title: 'The footer', userId: 'aase' },
  });
  expect(world.awake.holds).toBe(0);
  expect(world.onIdle).toHaveBeenCalledTimes(1);
  // The progress event comes from `onTurn`. Runs that end without a turn, as in later tests, post
  // only their end.
  expect(postedTypes()).toEqual(['progress', 'done']);
  expect(world.posted[1]?.data).toEqual({
    commits: 1,
    filesChanged: 1,
    testsRun: false,
    testSummary: null,
    branch: 'kelvo/qpx-7',
    message: 'Done.',
    ticketKey: 'QPX-7',
    title: 'The footer',
  });
  expect(world.telemetry).toMatchObject([{ kind: 'coding_run', outcome: 'done', newCommits: 1 }]);
  // The checkout is still on main, and its only change is the one that was made before the
  // session.
  expect(await repository.git('status', '--short', '--branch')).toBe('## main\n M a.txt\n');
  // Only clicks that overlap share a start. After that the draft is used up, so a late click must
  // fail instead of starting a second run.
  await expect(sessions.start('s1', 'aase')).rejects.toThrow('That confirm card has expired.');
});

test('a plan that waited starts from the branch that it names, unless that is gone', async () => {
  const { prepare, sessions, run, repository } = await setUpSessions();
  const startedFrom = async (ref: string, index: number) => {
    await sessions.start(ref, 'aase');
    return await readFile(join((await run(index)).worktree, 'a.txt'), 'utf8');
  };
  // Both plans are made while main is checked out, so main is the branch that they name. The
  // content of a.txt tells later which branch a worktree came from: "a" is main, and "half done"
  // is experiment.
  await prepare({ ref: 's1', target: 'QPX' });
  await prepare({ ref: 's2', target: 'QPX' });
  await repository.git('switch', '-q', '-c', 'experiment');
  await repository.commit('try', { 'a.txt': 'half done\n' });
  expect(await startedFrom('s1', 0)).toBe('a\n');
  // Git allows this because the checkout is on experiment now. The second plan's branch is gone,
  // so its session starts from what is checked out.
  await repository.git('branch', '-D', 'main');
  expect(await startedFrom('s2', 1)).toBe('half done\n');
});

test('a session starts without a submodule whose commit is missing, and says so', async () => {
  const { start, repository, sessions } = await setUpSessions();
  const add = ['submodule', 'add', '-q', repository.folder, 'lib'];
  // Git refuses to clone a submodule from a local path by default, so it has to be allowed for
  // this command.
  await repository.git('-c', 'protocol.file.allow=always', ...add);
  // Mode 160000 is git's entry for a submodule. It now points to commit 1111…, which lib's
  // repository doesn't have, so the worktree can be created but lib can't be filled.
  await repository.git('update-index', '--cacheinfo', `160000,${'1'.repeat(40)},lib`);
  await repository.git('commit', '-qm', 'a submodule');
  const { startSeq } = await start();
  // The message is logged before the request, so the request is still the last step when the run
  // begins, and has the number `startSeq`.
  const { events = [] } = (await sessions.view('s1')) ?? {};
  expect(events).toMatchObject([
    { type: 'message', text: expect.stringMatching(/^The submodule lib is empty\. .*1111111111/) },
    { type: 'input', seq: startSeq },
  ]);
});

test('a request that can’t be carried out says why, and leaves nothing to start', async () => {
  const { prepare, store, repository } = await setUpSessions();
  const name = repository.folder.split('/').at(-1)!;
  // A mapping can be stored for a folder that doesn't exist. That is only noticed when a request
  // wants it: "gone" finds the key GONE in spite of its case, and then fails on the folder, while
  // "Web" finds no key at all.
  await store.setRepo('GONE', '/nowhere/shop');
  const problems = [
    [{ ticketKey: 'QPX-8' }, "Couldn't find QPX-8 in JIRA."],
    [{ target: 'Web' }, `No mapped repo called "Web". Mapped: QPX (${name}), GONE (shop).`],
    [{ target: 'gone' }, 'The repo folder /nowhere/shop is missing.'],
  ] as const;
  for (const [wanted, problem] of problems) {
    expect(await prepare(wanted)).toMatchObject({ problem, brief: '', worktree: null });
  }
  await store.removeRepo('QPX');
  // The ticket is looked up even if its project has no folder, so the summary can be shown beside
  // the problem.
  expect(await prepare({ ticketKey: 'QPX-7' })).toMatchObject({
    problem: 'No repo folder is set for JIRA project QPX. Set it in Kelvo Settings at your desk.',
    ticketSummary: 'The  footer',
  });
  await store.setEnabled(false);
  expect(await prepare()).toMatchObject({
    target: 'scratch',
    problem: `The coding agent is off on your ${MACHINE}. Turn it on in Kelvo Settings.`,
  });
  // None of the requests above may leave a draft, because a draft is what a click could start.
  expect(store.hasDrafts()).toBe(false);
  // A bad ref is rejected outright, not answered with a problem: refs become file names, so
  // nothing may be stored under one.
  await expect(prepare({ ref: '../../x' })).rejects.toThrow('Invalid session ref');
});

test('a start that fails leaves no branch and no folder, and can be tried again', async () => {
  const { prepare, sessions, repository, workspace, store, runs } = await setUpSessions();
  const name = repository.folder.split('/').at(-1)!;
  const { worktree } = await prepare({ target: 'qpx' });
  expect(worktree).toBe('fix-the-footer');
  // A file is in the way, with the same name as the folder's parent.
  await mkdir(join(workspace, 'worktrees'), { recursive: true });
  // Git needs a folder with this name for the worktree, and a file can't have anything in it, so
  // the start fails early.
  await writeFile(join(workspace, 'worktrees', name), '');
  await expect(sessions.start('s1', 'aase')).rejects.toThrow();
  await rm(join(workspace, 'worktrees', name));

  // Git creates the branch first, and then can't write the files.
  await repository.commit('second', { 'sub/b.txt': 'b' });
  // Git stores a new object in a folder named after the first two characters of its hash, and in a
  // file named after the rest: ab12… becomes ab/12…. Without that file, the commit is still known,
  // but sub/b.txt can't be written.
  const object = (await repository.git('rev-parse', 'HEAD:sub/b.txt')).trim();
  const path = join(repository.folder, '.git/objects', object.slice(0, 2), object.slice(2));
  const content = await readFile(path);
  await rm(path);
  await expect(sessions.start('s1', 'aase')).rejects.toThrow(/unable to read/);
  // All three traces have to go: the branch, the folder, and git's own entry for the worktree. Any
  // of them would be in the way of the next try with the same name.
  expect(await repository.git('branch', '--list', 'kelvo/*')).toBe('');
  expect(existsSync(join(workspace, 'worktrees', name, 'fix-the-footer'))).toBe(false);
  expect(await repository.git('worktree', 'list')).not.toContain('fix-the-footer');

  await writeFile(path, content);
  // Somebody has taken the name in the meantime.
  await repository.git('branch', 'kelvo/fix-the-footer');
  // The same draft is used for the third time, so a failed start must not use it up. The branch
  // has been taken since the plan was shown, so the name gets a number.
  await sessions.start('s1', 'aase');
  expect(store.session('s1')).toMatchObject({ branch: 'kelvo/fix-the-footer-2' });
  // The failed starts must not have begun a run. The last one may or may not have begun its run by
  // now, so both 0 and 1 are right.
  expect(runs.length).toBeLessThan(2);
});

test('a key in a request reaches neither the log nor a name or a commit', async () => {
  const { prepare, sessions, store } = await setUpSessions();
  const logged = vi.spyOn(console, 'log').mockReturnValue();
  await prepare({ request: 'Use sk-proj-abcdef123456 in the client' });
  await sessions.start('s1', 'aase');
  const { title, worktreeName, worktreePath } = store.session('s1')!;
  // The title has *** in place of the key, and the stars are dropped from the folder's name. The
  // title is what the commit and the log get, so the key can't reach them through it.
  expect({ title, worktreeName }).toEqual({
    title: 'Use *** in the client',
    worktreeName: 'use-in-the-client',
  });
  // Without a target, the session gets a new project, whose first commit carries the title.
  expect(await testGit(worktreePath, ['log', '--format=%B'])).toContain(title);
  expect(logged.mock.calls.join()).toContain(title);
});

test('sessions that start together under the same name get separate folders', async () => {
  const { prepare, sessions, store, workspace } = await setUpSessions();
  const refs = ['r1', 'r2', 'r3', 'p1', 'p2', 'p3'];
  // The same request each time, so all six want the same name: three as worktrees of the
  // repository, and three as new projects.
  for (const ref of refs) await prepare({ ref, target: ref.startsWith('r') ? 'qpx' : 'scratch' });
  await Promise.all(refs.map((ref) => sessions.start(ref, 'aase')));
  const folders = store.sessions().map(({ worktreePath }) => relative(workspace, worktreePath));
  const names = ['fix-the-footer', 'fix-the-footer-2', 'fix-the-footer-3'];
  // The two kinds have different parent folders and count separately, so each name turns up twice.
  // Which ref gets which number isn't fixed, hence the sorting.
  expect(folders.map((folder) => basename(folder)).toSorted()).toEqual(
    [...names, ...names].toSorted(),
  );
  // In a worktree .git is a file, and in a new project it's a folder. Either one shows that the
  // start was completed.
  expect(folders.filter((folder) => !existsSync(join(workspace, folder, '.git')))).toEqual([]);
});

test('questions that arrive together are answered one after the other', async () => {
  const { start, sessions, store, posted, until, relay, drain } = await setUpSessions();
  const run = await start();
  // These promises are kept and not awaited, because they only resolve once somebody answers.
  const answers = [
    run.ask({ question: 'Which column?', options: ['id', 'key'] }),
    run.ask({ question: 'Which table?' }),
  ];
  const taps = [
    run.approve({ command: 'git push', reason: 'it leaves the worktree' }),
    run.approve({ command: 'rm -rf x', reason: 'it deletes' }),
  ];
  // Four are asked, but only two are posted: the first question and the first command. The others
  // stay in line until theirs has been answered.
  await until(() => posted.length === 2);
  expect(await sessions.view('s1')).toMatchObject({
    record: { state: 'waiting' },
    question: { text: 'Which column?', options: ['id', 'key'] },
    permission: { command: 'git push' },
  });
  const openId = async (kind: 'question' | 'permission') =>
    (await sessions.view('s1'))?.[kind]?.id ?? '';
  // The answer reaches the run as it was typed, blanks included. It doesn't have to equal one of
  // the options.
  expect(sessions.answer('s1', await openId('question'), ' key ')).toBe(true);
  expect(await sessions.view('s1')).toMatchObject({ question: { text: 'Which table?' } });
  expect(sessions.answer('s1', await openId('question'), 'orders')).toBe(true);
  expect(await Promise.all(answers)).toEqual([' key ', 'orders']);
  // No question is left, but the state depends on both lines, and a command still waits for
  // approval.
  expect(await sessions.view('s1')).toMatchObject({ question: null, record: { state: 'waiting' } });

  // Other words wait for the next turn. They never approve anything.
  sessions.input('s1', 'yes', 'desk');
  expect(run.takeInput()).toEqual(['yes']);
  // Kept for the last check of this test, which uses it again after it has been answered.
  const push = { id: await openId('permission') };
  expect(await sessions.answerPermission('s1', true, push)).toBe(true);
  expect(await taps[0]).toBe(true);
  await until(() => posted.some(({ type }) => type === 'permission-cleared'));
  // The ids count the posted events from 1, so the event at index 1 has the id row-2.
  const rowOf = (command: string) =>
    `row-${posted.findIndex(({ data }) => data['command'] === command) + 1}`;
  expect(posted.at(-1)?.data).toMatchObject({ permissionEventId: rowOf('git push') });

  // The phone's tap on the first command came too late, and doesn't count for the second.
  const tap = (id: string, allow: unknown) => ({
    id,
    from: 'desktop',
    sessionRef: 's1',
    type: 'permission',
    data: {},
    response: { allow },
  });
  relay.rows = [tap(rowOf('git push'), true)];
  await drain();
  expect(await sessions.view('s1')).toMatchObject({ permission: { command: 'rm -rf x' } });
  // The text "true" isn't the value true. Anything else than the exact value has to count as a
  // refusal, because the command can't be undone.
  relay.rows = [tap(rowOf('rm -rf x'), 'true')];
  await drain();
  expect(await taps[1]).toBe(false);
  expect(store.session('s1')?.state).toBe('running');
  // The id belongs to a command that has been decided, so it can't approve anything more.
  expect(await sessions.answerPermission('s1', true, push)).toBe(false);
});

test('words that come too late for a run begin the next one, which knows what was done', async () => {
  const { start, sessions, run, postedTypes, until, store, repository, folder, onIdle } =
    await setUpSessions();
  const first = await start();
  first.onEvent(step(2, 'I fixed it.'));
  const change = { type: 'diff_block', file: 'a.txt', source: 'bash', patch: '-a\n+b' } as const;
  first.onEvent({ ...step(3), ...change });
  await writeFile(join(first.worktree, 'a.txt'), 'b\n');
  // The run never takes these two inputs, so they are still waiting when it ends. They become one
  // step, number 4 after the three that are logged, and the next run gets them joined by a line
  // break.
  sessions.input('s1', 'And the header', 'desk');
  sessions.input('s1', 'please', 'phone');
  first.end({ lastSeq: 3 });
  const second = await run(1);
  expect(second).toMatchObject({
    startSeq: 4,
    resume: { log: '🗣 Fix the footer\n💬 I fixed it.\n📝 a.txt', input: 'And the header\nplease' },
  });
  // The change was never committed, so the log alone wouldn't show it. The next run gets it as a
  // diff.
  expect(second.resume?.diff).toContain('\n-a\n+b\n');

  // The second run follows the first directly. In between, the sessions must not count as idle.
  expect(onIdle).not.toHaveBeenCalled();

  // A stopped run reads no more words. Anything said after that begins a new one.
  sessions.input('s1', 'never read', 'desk');
  await sessions.stop('s1');
  sessions.input('s1', 'Once more', 'desk');
  const third = await run(2);
  // The words before the stop aren't passed on as input. Otherwise, a stop would start the very
  // work that it was meant to end.
  expect(third.resume?.input).toBe('Once more');
  expect(postedTypes()).toEqual(['done', 'interrupted']);

  // If the program is killed, the record knows what was spent, and the log what was done.
  third.onCost?.(0.125);
  third.onEvent(step(6));
  third.onEvent(step(7));
  // Two ended runs at 0.5 each, and 0.125 so far for the third: 1.125. The amount has to be stored
  // before the restart, which has nothing else to take it from.
  await until(() => store.session('s1')?.costUsd === 1.125);
  await store.setEnabled(true);
  // The first world is never told to quit, so this start finds a session that is still recorded as
  // running, and has to mark it as interrupted.
  const next = await setUpSessions({ folder, repository });
  expect(next.store.session('s1')).toMatchObject({
    state: 'interrupted',
    costUsd: 1.125,
    baseBranch: 'main',
  });
  await next.sessions.resume('s1');
  // The second call finds the session at work and must not begin another run. The number 7 comes
  // from the steps in the log, as the killed run never reported its last one.
  await next.sessions.resume('s1');
  expect(await next.run(0)).toMatchObject({ startSeq: 7, resume: { input: undefined } });
  expect(next.runs).toHaveLength(1);
});

test('no money is spent on a worktree whose repository was moved', async () => {
  const { start, sessions, until, repository, runs, store } = await setUpSessions();
  const run = await start();
  // The engineer does this while the run is waiting for them.
  const moved = join(newTestFolder(), 'moved');
  // The worktree has only the path of its repository, so after this move git no longer works in
  // it.
  await rename(repository.folder, moved);
  run.end();
  await until(() => !sessions.isActive());
  // The run itself went through and was paid for, so its cost counts although the session ends as
  // failed.
  expect(store.session('s1')).toMatchObject({
    state: 'interrupted',
    endNote: expect.stringMatching(/^Failed: Git can't find the worktree's repository/) as string,
    costUsd: 0.5,
  });
  await sessions.resume('s1');
  sessions.input('s1', 'And the header', 'desk');
  await until(() => !sessions.isActive());
  // Neither the resume nor the new words got as far as a run: the worktree is checked before one
  // begins.
  expect(runs).toHaveLength(1);
  expect(store.session('s1')?.endNote).toMatch(/^Failed: Git can't find the worktree's repository/);
  // The words are logged even though no run could read them, so a later one will know them.
  expect((await sessions.view('s1'))?.events.at(-1)).toMatchObject({ text: 'And the header' });
  // Once the sessions know the new place, git works in the worktree again, and the deletion can
  // remove the folder and also the branch in the moved repository.
  await sessions.followRepository(moved);
  await sessions.remove('s1');
  expect(existsSync(run.worktree)).toBe(false);
  expect(await testGit(moved, ['branch', '--list', 'kelvo/*'])).toBe('');
});

test('no run starts in an older session whose files have a filter that can’t work there', async () => {
  const { start, sessions, store, until, runs, repository } = await setUpSessions();
  (await start()).end();
  await until(() => !sessions.isActive());
  // A repository shares its settings with its worktrees, so this also affects the session that was
  // created before it.
  await repository.git('config', 'filter.own.process', 'annex');
  await sessions.resume('s1');
  await until(() => !sessions.isActive());
  expect(store.session('s1')?.endNote).toMatch(/^Failed: The agent can't work .* filter "own"/);
  expect(runs).toHaveLength(1);
});

test('the next run knows the words that a failed run hasn’t read', async () => {
  const { start, sessions, run, until, runs, store } = await setUpSessions();
  const first = await start();
  first.onEvent(step(2, 'I begin.'));
  sessions.input('s1', 'And the header', 'desk');
  // In git's words.
  first.end({ status: 'failed', detail: 'index.lock: write error. Out of diskspace', lastSeq: 2 });
  await until(() => !sessions.isActive());
  // The detail doesn't contain the usual wording for a full disk, but it's still recognised, and
  // the engineer gets the program's own text for it.
  expect(store.session('s1')?.endNote).toBe(`Failed: ${DISK_FULL}`);
  // After a normal end, unread words begin a new run at once. After a failure they don't, because
  // that run could fail in the same way again and again.
  expect(runs).toHaveLength(1);
  await sessions.resume('s1');
  // The words were logged when the run failed, as step 3, so they are part of the log here and not
  // a separate input.
  expect(await run(1)).toMatchObject({
    startSeq: 3,
    resume: { log: '🗣 Fix the footer\n💬 I begin.\n🗣 And the header' },
  });
});

test('when a session is handed off or deleted, its run ends silently', async () => {
  const { start, sessions, store, postedTypes, until, repository, workspace, runs } =
    await setUpSessions();
  const run = await start();
  const { worktree } = run;
  void run.approve({ command: 'git push', reason: 'it leaves the worktree' });
  await until(() => postedTypes().includes('permission'));
  await sessions.handOff('s1');
  expect(run.isStopped).toBe(true);
  await until(() => postedTypes().length === 3);
  // The open request is withdrawn, and no event reports the run's end. The order of the last two
  // isn't fixed, hence the sorting.
  expect(postedTypes().toSorted()).toEqual(['handed-off', 'permission', 'permission-cleared']);
  sessions.input('s1', 'Hello?', 'desk');
  await expect(sessions.resume('s1')).rejects.toThrow('was handed off');
  await sessions.remove('s1');
  // After the handoff the folder and the branch belong to the engineer, so the deletion only takes
  // the session off the list.
  expect(existsSync(worktree)).toBe(true);
  expect(await repository.git('branch', '--list', 'kelvo/*')).toContain('kelvo/qpx-7');

  // The second session is deleted while it is still starting. The third one's folder is already gone,
  // and git doesn't know the fourth one's any more. The engineer's own is on a disk that isn't connected.
  const away = join(newTestFolder(), 'away');
  // Git keeps an entry for this worktree although its folder is missing. A cleanup of all such
  // entries would drop it too, so the deletions below may only remove the entries of their own
  // sessions.
  await repository.git('worktree', 'add', '-q', '--detach', away);
  await rm(away, { recursive: true });
  await start({ ref: 's2', target: 'qpx' });
  // The second call has to join the first or find nothing left to do. Neither may fail.
  const [deleted] = await Promise.all([sessions.remove('s2'), sessions.remove('s2')]);
  expect(deleted).toBeUndefined();
  const third = await start({ ref: 's3', target: 'qpx' });
  await rm(third.worktree, { recursive: true });
  await sessions.remove('s3');
  const fourth = await start({ ref: 's4', target: 'qpx' });
  await rm(join(fourth.worktree, '.git'));
  await sessions.remove('s4');
  expect(existsSync(fourth.worktree)).toBe(false);
  expect(await repository.git('branch', '--list', 'kelvo/fix*')).toBe('');
  const worktrees = await repository.git('worktree', 'list', '--porcelain');
  expect(worktrees).not.toContain('fix-the-footer');
  expect(worktrees).toContain(away);

  const project = await start({ ref: 's5' });
  expect(project).toMatchObject({
    scratch: true,
    worktree: join(workspace, 'scratch/fix-the-footer'),
  });
  // The path resolves to the parent of the workspace, so deleting it would take far more than the
  // project. The refusal has to come before anything else happens, which is why the run is still
  // going afterwards.
  await store.putSession({
    ...store.session('s5')!,
    worktreePath: join(workspace, 'scratch/../..'),
  });
  await expect(sessions.remove('s5')).rejects.toThrow(/^Refusing to delete/);
  expect(project.isStopped).toBe(false);
  await store.putSession({ ...store.session('s5')!, worktreePath: project.worktree });
  await sessions.remove('s5');
  expect(existsSync(project.worktree)).toBe(false);
  expect(store.sessions()).toEqual([]);
  // One run for each of the five sessions: the words that were sent after the handoff didn't begin
  // another.
  expect(runs).toHaveLength(5);
});

test('no two sessions work in the same new project at once', async () => {
  const { start, sessions, run, store, until, folder } = await setUpSessions();
  const first = await start({ ref: 's1', target: 'scratch' });
  const project = store.session('s1')!;
  const worktreePath = join(folder, 'second');
  // The second session is put together by hand: its folder is a worktree of the first one's
  // project, so the two have different folders but share a repository.
  await testGit(project.worktreePath, ['worktree', 'add', '-q', worktreePath]);
  const inWorktree = { target: 'repo', repoPath: project.worktreePath, worktreePath } as const;
  await store.putSession({ ...project, ...inWorktree, ref: 's2', state: 'review' });
  await sessions.resume('s2');
  await until(() => store.session('s2')!.endNote);
  expect(store.session('s2')).toMatchObject({
    state: 'interrupted',
    endNote: `Failed: “${project.title}” is at work in the same new project. Resume after that.`,
  });
  first.end({});
  await until(() => !sessions.isActive());
  await sessions.resume('s2');
  // The same resume works as soon as the first run has ended, so the refusal leaves no lasting
  // mark on the session.
  await run(1);
});

test('a new project can only be deleted after the other worktrees of its repository', async () => {
  const { start, sessions, store, until } = await setUpSessions();
  const { worktree: project, end } = await start({ ref: 's1', target: 'scratch' });
  end();
  await until(() => !sessions.isActive());
  // The new project is mapped like any other repository, so the next session's worktree keeps its
  // commits inside the project's folder. Deleting the project first would destroy them.
  await store.setRepo('NEW', project);
  const { worktree } = await start({ ref: 's2', target: 'NEW' });
  await expect(sessions.remove('s1')).rejects.toThrow(`it has the commits of ${worktree}.`);
  expect(await testGit(worktree, ['log', '--format=%s'])).toContain('Start: ');
  await sessions.remove('s2');
  // The engineer has deleted theirs by hand.
  await testGit(project, ['worktree', 'add', '-q', `${worktree}-own`]);
  await expect(sessions.remove('s1')).rejects.toThrow(`${worktree}-own`);
  // Git still lists this worktree, but there's no folder left that could lose anything, so it no
  // longer prevents the deletion.
  await rm(`${worktree}-own`, { recursive: true });
  await sessions.remove('s1');
  expect(existsSync(project)).toBe(false);
});

test('if a session can’t be deleted, the phone learns that its run has ended, and words begin another', async () => {
  const { start, sessions, run, posted, until, store } = await setUpSessions();
  const first = await start();
  const { worktreePath } = store.session('s1')!;
  // `rm` refuses this.
  await store.putSession({ ...store.session('s1')!, worktreePath: `${worktreePath}/.` });
  const removed = sessions.remove('s1');
  // The run is stopped before the files are deleted. The words arrive in between, when it isn't
  // known yet whether the session will survive.
  await until(() => first.isStopped);
  sessions.input('s1', 'And the header?', 'phone');
  await expect(removed).rejects.toThrow('could not be deleted');
  await until(() => posted.length > 0);
  // This is only posted because the deletion failed. If it succeeds, as at the end of this test,
  // the phone gets a handed-off event instead.
  expect(posted).toMatchObject([{ type: 'interrupted', data: { reason: 'stopped' } }]);
  expect((await run(1)).resume).toMatchObject({ input: 'And the header?' });
  // With the real path back, the same session can be deleted, even while its new run is at work.
  await store.putSession({ ...store.session('s1')!, worktreePath });
  await sessions.remove('s1');
  await until(() => posted.length > 1);
  expect(posted[1]).toMatchObject({ type: 'handed-off' });
});

test('a session follows its branch when the engineer renames it, but never takes another one', async () => {
  const { start, sessions, store, until, repository } = await setUpSessions();
  const { git } = repository;
  const run = await start();
  const { worktree } = run;
  run.end();
  await until(() => !sessions.isActive());
  const branch = async () => (await sessions.list())[0]?.branch;
  // The worktree is on another branch now, but the session's own one still exists, so this isn't a
  // renaming.
  await git('-C', worktree, 'checkout', '-q', '-b', 'develop');
  expect(await branch()).toBe('kelvo/qpx-7');
  await git('-C', worktree, 'checkout', '-q', 'kelvo/qpx-7');
  // Nobody looks at the session between the two renamings, so it has to get from the first name to
  // footer without ever having seen the one in the middle.
  for (const [from, to] of [
    ['kelvo/qpx-7', 'mine'],
    ['mine', 'footer'],
  ] as const) {
    await git('branch', '-m', from, to);
  }
  // An open page learns of it too.
  const onEvent = vi.fn();
  sessions.on(onEvent);
  await sessions.view('s1');
  // The renaming is noticed in the background after the view was asked for, so the listeners have
  // to be told, and the next view has the new name.
  await vi.waitFor(() => expect(onEvent).toHaveBeenCalledWith({ type: 'sessions' }));
  expect((await sessions.view('s1'))?.record.branch).toBe('footer');
  await sessions.remove('s1');
  // The session's branch is deleted under its new name. The engineer's develop stays, although it
  // was created in the session's worktree.
  expect(await git('branch', '--format=%(refname:short)')).toBe('develop\nmain\n');
  expect(store.sessions()).toEqual([]);
});

test('commits that were made on no branch are named, and outlive the session', async () => {
  const { start, sessions, until, run, repository, posted } = await setUpSessions();
  const { git } = repository;
  const first = await start();
  const { worktree } = first;
  const inWorktree = (...args: string[]) =>
    git('-C', worktree, '-c', 'user.name=K', '-c', 'user.email=k@example.com', ...args);
  await inWorktree('commit', '-q', '--allow-empty', '-m', 'one');
  // The engineer tries the branch in their own checkout.
  await inWorktree('checkout', '-q', '--detach');
  // Git lets only one worktree at a time have a branch checked out, so the session's worktree has
  // to leave it first. The next commit then belongs to no branch.
  await git('checkout', '-q', 'kelvo/qpx-7');
  await inWorktree('commit', '-q', '--allow-empty', '-m', 'two');
  first.end();
  await until(() => posted.length > 0);
  const commit = (await inWorktree('rev-parse', 'HEAD')).trim();
  // With no branch to name, the event has the first ten characters of the commit. Both commits
  // count, the one on the branch and the one after it.
  expect(posted).toMatchObject([
    { type: 'done', data: { branch: commit.slice(0, 10), commits: 2 } },
  ]);
  const view = await sessions.view('s1');
  expect(view?.record).toMatchObject({ branch: 'kelvo/qpx-7', detachedAt: commit });
  expect(view?.events.at(-1)).toMatchObject({ text: expect.stringContaining('on no branch') });

  await sessions.remove('s1');
  // The commits get a branch of their own, because nothing else would point to "two" once the
  // worktree is gone.
  expect(await git('log', '--format=%s', 'kelvo/qpx-7.detached')).toBe('two\none\nfirst\n');
  // The session's branch isn't deleted while the engineer has it checked out.
  expect(await git('branch', '--show-current')).toBe('kelvo/qpx-7\n');
  // Without such commits, nothing is left.
  await start({ ref: 's2', target: 'QPX' });
  const second = await run(1);
  // The worktree leaves its branch but stays on the same commit, so there's nothing to keep, and
  // no second branch is made.
  await git('-C', second.worktree, 'checkout', '-q', '--detach');
  await sessions.remove('s2');
  expect(await git('branch', '--list', 'kelvo/fix*')).toBe('');
});

test('what was committed during a rebase outlives a session that is deleted before its end', async () => {
  const { start, sessions, repository } = await setUpSessions();
  const { worktree } = await start();
  const commit = async (message: string) => {
    await writeFile(join(worktree, 'a.txt'), message);
    const identity = ['-c', 'user.name=K', '-c', 'user.email=k@example.com'];
    await testGit(worktree, [...identity, 'commit', '-qam', message]);
  };
  await commit('own');
  // Both sides change the same line of a.txt, so the rebase stops at a conflict, with the worktree
  // on no branch.
  await repository.commit('theirs', { 'a.txt': 'theirs' });
  await expect(testGit(worktree, ['rebase', '-q', 'main'])).rejects.toThrow('conflict');
  // Writes a resolution and commits it on top of "theirs". The session's branch still points to
  // "own" until the rebase is finished, so it wouldn't keep this commit.
  await commit('both');
  await sessions.remove('s1');
  const kept = await repository.git('log', '--format=%s', 'kelvo/qpx-7.detached');
  expect(kept).toBe('both\ntheirs\nfirst\n');
});

test('a run that has left its branch for a while ends on it again', async () => {
  const { start, sessions, until, repository, posted } = await setUpSessions();
  const { worktree, end } = await start();
  await repository.git('-C', worktree, 'checkout', '-q', '--detach');
  // Asking for the list while the worktree is on no branch makes the session notice it. That must
  // not stick: at the end, the event has to name the branch and not a commit.
  expect(await sessions.list()).toMatchObject([{ detachedAt: expect.any(String) as string }]);
  await repository.git('-C', worktree, 'checkout', '-q', 'kelvo/qpx-7');
  end();
  await until(() => posted.length > 0);
  expect(posted).toMatchObject([{ type: 'done', data: { branch: 'kelvo/qpx-7' } }]);
});

test('after the program was killed during a commit, the next run can commit', async () => {
  const first = await setUpSessions();
  const { worktree } = await first.start();
  // A worktree's index is kept inside the main repository, under the worktree's name. Git refuses
  // to commit as long as this file lies beside it.
  const lock = join(first.repository.folder, '.git/worktrees', basename(worktree), 'index.lock');
  await writeFile(lock, '');
  await first.store.setEnabled(true);
  await setUpSessions(first);
  // The file is removed in the background after the start, so the test has to wait for it.
  await vi.waitFor(() => expect(existsSync(lock)).toBe(false));
  // The engineer has been writing a commit's message since then.
  await writeFile(lock, '');
  // Puts the lock six minutes ahead, clearly later than the killed run. It isn't that run's, and
  // deleting it would disturb a git command that is still at work.
  const later = new Date(Date.now() + 6 * 60_000);
  await utimes(lock, later, later);
  const { sessions } = await setUpSessions(first);
  await sessions.view('s1');
  expect(existsSync(lock)).toBe(true);
});

test('a project whose folder has moved can be deleted from the list, and its folder stays', async () => {
  const { start, sessions, store, workspace } = await setUpSessions();
  const folderOf = (ref: string) => store.session(ref)!.worktreePath;
  await start({ ref: 's1' });
  const moved = join(workspace, 'moved');
  await rename(folderOf('s1'), moved);
  // Another one with the same name doesn't take its place, or it would be deleted with it.
  await start({ ref: 's2' });
  await sessions.remove('s1');
  // The second project gets a different folder, although the first one's old path is free.
  // Deleting the first session then removes neither the moved folder nor the second project.
  expect([moved, folderOf('s2')].map((folder) => existsSync(folder))).toEqual([true, true]);

  // The engineer's home folder has another name now.
  await store.putSession({
    ...store.session('s2')!,
    worktreePath: '/nowhere/coding/scratch/timer',
  });
  // The path is outside the workspace, but there's nothing at it, so the session can leave the
  // list and isn't refused like a path that leads to real files.
  await sessions.remove('s2');
  await start({ ref: 's3' });
  await sessions.handOff('s3');
  await store.putSession({ ...store.session('s3')!, worktreePath: moved });
  // A handed-off session's folder stays, even though the path does lead to something.
  await sessions.remove('s3');
  expect(store.sessions()).toEqual([]);
  expect(existsSync(moved)).toBe(true);
});

test('quitting ends a run completely, and the phone learns about it, at the latest at the next start', async () => {
  const early = await setUpSessions();
  await early.start();
  await early.quit();
  expect(early.posted).toMatchObject([
    { type: 'interrupted', data: { reason: 'kelvo-restarted' } },
  ]);
  expect(early.store.unsentRows()).toEqual([]);

  const first = await setUpSessions();
  const run = await first.start();
  void run.ask({ question: 'Which one?', options: ['The old', 'The new'] });
  await first.until(() => first.postedTypes().includes('question'));
  first.sessions.input('s1', 'Keep the logo.', 'desk');
  // Nobody is signed in at the relay now, so the news of the interruption can't be sent. It has to
  // be kept on disk for the next start.
  first.relay.userId = undefined;
  await first.quit();
  // The run never read these words. Quitting has to log them, or they would be lost with the
  // program's memory.
  expect((await first.sessions.view('s1'))?.events.at(-1)).toMatchObject({
    type: 'input',
    text: 'Keep the logo.',
  });
  expect(first.telemetry).toMatchObject([
    { kind: 'coding_run', outcome: 'question', costUsd: 0.5 },
  ]);
  expect(first.postedTypes()).toEqual(['question']);

  const next = await setUpSessions(first);
  // The quit has already recorded the interruption, so this start doesn't find it a second time,
  // and the phone gets the one event that was kept.
  expect(next.store.justInterrupted()).toEqual([]);
  expect(next.store.session('s1')).toMatchObject({
    state: 'interrupted',
    endNote: null,
    costUsd: 0.5,
  });
  next.sessions.tellPhone();
  await next.until(() => next.store.unsentRows().length === 0);
  expect(next.posted).toMatchObject([{ type: 'interrupted', data: { reason: 'kelvo-restarted' } }]);

  // Hours later, the answer arrives. If the program is killed instead, the question isn't lost either.
  const log = '🗣 Fix the footer\n💬 Which one?\n- The old\n- The new\n🗣 Keep the logo.';
  // The question and its options are part of the log that the next run gets, ahead of the words
  // that were logged when quitting. Without them, "The old" would mean nothing to it.
  next.sessions.input('s1', 'The old', 'phone');
  const second = await next.run(0);
  expect(second.resume).toMatchObject({ log, input: 'The old' });
  void second.ask({ question: 'And the header?' });
  // No quit this time, so the open question can only come from what was stored while the run was
  // waiting. The next start adds it to the log, after the earlier answer.
  await next.store.setEnabled(true);
  const last = await setUpSessions(next);
  last.sessions.input('s1', 'Yes', 'phone');
  expect((await last.run(0)).resume).toMatchObject({
    log: `${log}\n🗣 The old\n💬 And the header?`,
    input: 'Yes',
  });
});
