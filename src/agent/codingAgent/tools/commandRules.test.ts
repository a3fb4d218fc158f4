/*
 * Checks what is decided from a command's text alone, namely whether it pushes and why it needs
 * approval, with lookalikes beside the real cases.
 */
import { expect, test } from 'vitest';

import { approvalReason, isPush } from './commandRules.ts';

test('git push is recognised in every form, and nothing else is mistaken for it', () => {
  const pushes = [
    'git push',
    'git -C ../other push',
    'cd x && git --no-pager push origin',
    'git -c user.name="A B" -C "my repo" push',
    'git --git-dir x/.git push',
  ];
  const others = [
    'git stash push',
    'echo git pushd',
    'git commit -m push',
    'git log --grep push',
    'legit push',
  ];
  expect(pushes.filter(isPush)).toEqual(pushes);
  expect(others.filter(isPush)).toEqual([]);
  // A model that is stuck in a loop writes long commands like these.
  const long = ['-c ', '--git-dir ', '-x '].map((option) => `git ${option.repeat(20_000)}`);
  // None of these has a push in it. A pattern that could split such a row in several ways would
  // hang here instead of giving a wrong answer.
  expect(long.filter(isPush)).toEqual([]);
});

// Harmless arguments are removed before the patterns are tried: `rm -f /tmp/a /etc/hosts` becomes
// `rm /etc/hosts`, which still matches. `/tmp/` alone isn't removed, because a name has to follow
// it.
test.each([
  ['npx prisma migrate reset', 'changes a database'],
  ['prisma db push', 'changes a database'],
  ['seed --force-reset', 'changes a database'],
  ['rm -rf ~/cache', 'deletes outside the worktree'],
  ['rm ../x', 'deletes outside the worktree'],
  ['rm /tmp/../etc/hosts', 'deletes outside the worktree'],
  ['rm -f /tmp/a /etc/hosts', 'deletes outside the worktree'],
  ['rm -rf /tmp/', 'deletes outside the worktree'],
  ['npm publish', 'publishes a package'],
  ['rm -f /tmp/out.log /tmp/b/*; ls', undefined],
  ['rm -rf build', undefined],
  ['rm --force /x', undefined],
  ['npm run publish', undefined],
])('says why "%s" needs approval: %s', (command, reason) => {
  expect(approvalReason(command)).toBe(reason);
});
