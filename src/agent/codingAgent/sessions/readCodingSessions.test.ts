/*
 * Checks the text that the session reader answers with, as one account sees it. A small helper
 * feeds it sessions and steps from memory, while the second test uses a real git repository, since
 * commits and changed files are read from there.
 */
import { expect, test } from 'vitest';

import { toLocalISO } from '../../../shared/localTime.ts';
import { newTestRepository } from '../../../shared/testRepository.ts';
import type { CodingSessionRecord } from '../record/codingSession.ts';
import type { CodingStep } from '../record/codingStep.ts';
import { createInWorktree } from '../sandbox/inWorktree.ts';
import { createCodingSessionReader } from './readCodingSessions.ts';
import { codingSession } from './testSessions.ts';

function reader(sessions: CodingSessionRecord[], steps: CodingStep[] = []) {
  // The position in the array becomes the seq, so steps count as having happened in the order a
  // test lists them.
  const events = steps.map((step, index) => ({ ...step, seq: index, at: '' }));
  const sources = {
    sessions: async () => sessions,
    events: () => Promise.resolve(events),
    // No command has worked in any of them.
    inWorktree: createInWorktree({ sandboxExec: '/nowhere', hidden: [] }),
    engineer: 'Åse Berg',
  };
  // Sessions that set no userId are expected to be found, so this account has to match the default
  // of codingSession.
  const { read } = createCodingSessionReader(sources, 'aase');
  return (ticketKey?: string) => read({ ticketKey });
}

test('a session is found by its ticket or its title, newest first, and only by its owner', async () => {
  const day = (n: number) => `2026-05-${String(n).padStart(2, '0')}T08:00:00.000Z`;
  const read = reader([
    codingSession({ ticketKey: 'QPX-7', title: 'Old', updatedAt: day(1) }),
    codingSession({ ticketKey: 'QPX-7', title: 'New footer', updatedAt: day(3) }),
    codingSession({ title: 'Hers', userId: 'mira', updatedAt: day(9) }),
    codingSession({ title: 'Nobody’s', userId: null, updatedAt: day(9) }),
    ...Array.from({ length: 10 }, (_, n) =>
      codingSession({ title: `More ${n}`, updatedAt: day(2) }),
    ),
  ]);
  // A blank key counts as none and gives the list. The heading takes one of the 11 lines, so at
  // most ten of this account's twelve sessions fit. The two of day 9 would come first if the owner
  // weren't checked.
  const list = await read(' ');
  expect(list.split('\n')).toHaveLength(11);
  expect(list).toContain(
    `Recent coding sessions:\n- QPX-7: New footer — ready for review; branch kelvo/fix-the-footer; updated ${toLocalISO(new Date(day(3)))}\n- More 0`,
  );
  // Two sessions have this ticket, and the one updated last is described. Letter case doesn't
  // matter, here or in titles.
  expect(await read('qpx-7')).toMatch(/^QPX-7: New footer\n\nState: ready for review\./);
  expect(await read('FOOTER')).toMatch(/^QPX-7: New footer\n/);
  // Somebody else's session is answered like one that doesn't exist, followed by the usual list.
  expect(await read('hers')).toBe(`No coding session for "hers".\n\n${list}`);
  expect(await reader([])()).toBe('No coding sessions yet.');
});

test('an answer says what was said, asked, committed and changed, within its length limit', async () => {
  const { folder, git, commit } = await newTestRepository();
  await commit('first');
  // Taken before the branch gets its commit, so "first" must not appear among the session's
  // commits below.
  const baseSha = (await git('rev-parse', 'HEAD')).trim();
  await git('checkout', '-qb', 'kelvo/fix-the-footer');
  const files = Array.from({ length: 44 }, (_, n) => [`src/${n}.ts`, 'x\n']);
  await commit('Footer', Object.fromEntries(files) as Record<string, string>);
  await git('checkout', '-q', 'main');

  const questions = [1, 2, 3, 4, 5, 6].map((n): CodingStep => ({
    type: 'question',
    question: `Q${n}`,
    answer: `A${n}`,
  }));
  const session = codingSession({ repoPath: folder, baseSha, costUsd: 1.234, state: 'waiting' });
  // The note comes after "Done.", yet "Done." is expected as the last message, so notes don't
  // count.
  const note = { type: 'message', text: 'It is on another branch.', isNote: true } as const;
  const text = await reader(
    [session],
    [{ type: 'message', text: 'Done.' }, note, ...questions],
  )('footer');
  expect(text).toContain('State: waiting for Åse Berg.');
  // Of six questions, the list has to start with Q2, so the oldest is left out.
  expect(text).toContain(
    "Spent $1.23.\n\nKelvo's last message:\nDone.\n\nQuestions it asked Åse Berg:\n- Q2 → A2\n",
  );
  // 30 lines shown and 15 left out make 45, one more than the 44 files.
  expect(text).toMatch(
    /\n\nCommits:\n[0-9a-f]+ Footer\n\nFiles changed:\n(.+\n){30}… 15 more lines\n\n/,
  );
  // The repository is back on main by now, so the range has to name the session's branch instead
  // of relying on what is checked out.
  expect(text).toMatch(/ diff [0-9a-f]{40}\.\.kelvo\/fix-the-footer$/);

  const gone = { ...session, repoPath: '/gone', title: 'x'.repeat(7_000) };
  const long = await reader([gone])('x');
  // The limit includes the 13 characters of the marker, which leaves 5,987 for the text.
  expect([long.length, long.slice(-13)]).toEqual([6_000, '… [truncated]']);
  // A short title keeps the end of the answer from being cut. An unreadable repository must still
  // give an answer that says what is unavailable.
  expect(await reader([{ ...gone, title: 'x' }])('x')).toContain(
    'Commits: unavailable.\n\nFiles changed: unavailable.\n\nThe full diff is for',
  );
});
