/*
 * Checks how a worktree's state is read from a test Git repository, how the dev ticket file is
 * looked up, and what the confirm card says without a model. The Git test builds up one repository
 * step by step, so its expected counts depend on the commits before them.
 */
import { expect, test } from 'vitest';

import { newTestRepository } from '../../shared/testRepository.ts';
import { templateBrief } from './brief.ts';
import { devTicketSource } from './devTickets.ts';
import { nodeExec } from './safeGit.ts';
import { currentBranch, headSha, reviewSummary, worktreeDiff } from './worktreeState.ts';

test('a worktree reports its commit, its branch and what has been done since', async () => {
  const { folder, git, commit, write } = await newTestRepository();
  // A repository without commits has no HEAD to resolve, and that gives undefined instead of an
  // error.
  expect(await headSha(nodeExec, folder)).toBeUndefined();
  await commit('first', { 'a.txt': 'a\n' });
  const base = (await headSha(nodeExec, folder)) ?? '';
  expect([base, await currentBranch(nodeExec, folder)]).toEqual([
    (await git('rev-parse', 'HEAD')).trim(),
    'main',
  ]);
  // Git quotes names outside ASCII in its output by default; such a file must still count once.
  await commit('second', { 'blåbær.txt': 'b\n' });
  // Git could take the second file for a commit.
  await commit('third', { 'a.txt': 'c\n', HEAD: '' });
  // Counted from `base`, so the first commit is left out: two commits, touching a.txt, blåbær.txt
  // and HEAD.
  expect(await reviewSummary(nodeExec, folder, base)).toEqual({ commits: 2, filesChanged: 3 });
  await write({ 'a.txt': 'not committed\n' });
  // The diff runs from `base` to the files on disk, so the committed "c" in between doesn't show.
  expect(await worktreeDiff(folder, base)).toContain('\n-a\n+not committed\n');
  await expect(reviewSummary(nodeExec, '/gone', base)).rejects.toThrow();
});

test('trial tickets are read again each time, and never in a packaged build', async () => {
  let content = '{ "QPX-1": { "summary": "Footer" } }';
  const source = (isPackaged: boolean, path?: string) =>
    devTicketSource(isPackaged, path, () => Promise.resolve(content));
  expect([source(true, '/t.json'), source(false, ''), source(false)]).toEqual([
    undefined,
    undefined,
    undefined,
  ]);
  const fetchTicket = source(false, '/t.json')!;
  const ticket = { key: 'QPX-1', summary: 'Footer', description: '', comments: [] };
  expect(await fetchTicket('QPX-1')).toEqual({ ok: true, ticket });
  // Plain objects inherit `toString`, so a bare property lookup would find something under this
  // key.
  expect(await fetchTicket('toString')).toMatchObject({
    ok: false,
    error: "Couldn't find toString in the dev ticket file.",
  });
  content = '{';
  await expect(fetchTicket('QPX-1')).rejects.toThrow("isn't JSON");
});

test('the confirm card has a plan even without a model', () => {
  expect(templateBrief({ ticketKey: 'QPX-1', target: 'repo', targetName: 'shop' })).toBe(
    "I'll work on QPX-1 in a new worktree of shop, checking the ticket, Confluence and your meetings for anything it doesn't say. Then tests and a commit on its own branch; nothing is pushed.",
  );
  expect(templateBrief({ ticketKey: null, target: 'scratch', targetName: 'timer' })).toBe(
    "I'll do this as a new project, timer, checking your tickets, Confluence and meetings where they help. Then tests and a commit on its own branch; nothing is pushed.",
  );
});
