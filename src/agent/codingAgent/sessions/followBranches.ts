import { existsSync } from 'node:fs';
import { realpath } from 'node:fs/promises';
import { join } from 'node:path';

import { isRenamed } from '../git/refs.ts';
import { findWorktree, listCheckouts } from '../git/worktrees.ts';
import type { CodingSessionRecord } from '../record/codingSession.ts';
import type { SessionUpdates } from './sessionUpdates.ts';

/**
 * Follows what the engineer does in the sessions' worktrees: they rename branches, or check out none to try one
 * elsewhere. Any other branch there isn't the session's, and must not be deleted with it.
 */
export async function followBranches(
  sessions: readonly CodingSessionRecord[],
  { update, notify }: Pick<SessionUpdates, 'update' | 'notify'>,
): Promise<void> {
  for (const repoPath of new Set(sessions.map((session) => session.repoPath))) {
    if (repoPath === null) continue;
    const checkouts = await listCheckouts(repoPath);
    for (const session of sessions.filter((each) => each.repoPath === repoPath)) {
      const { ref, worktreePath, branch, detachedAt = null } = session;
      const place = await realpath(worktreePath).catch(() => undefined);
      const found = checkouts.find(({ path }) => path === place);
      if (!found) continue;
      const { branch: other, commit } = found;
      if (other === branch && detachedAt === null) continue;
      const isFollowed = other !== undefined && (await isRenamed(repoPath, branch, other));
      const isDetached = other === undefined && !(await isRebasing(repoPath, worktreePath));
      const now = { branch: isFollowed ? other : branch, detachedAt: isDetached ? commit : null };
      if (now.branch === branch && now.detachedAt === detachedAt) continue;
      await update(ref, now);
      notify({ type: 'sessions' });
    }
  }
}

/** Until a rebase ends, git checks out no branch either. */
async function isRebasing(repoPath: string, worktreePath: string): Promise<boolean> {
  const own = await findWorktree(repoPath, worktreePath);
  const marks = ['rebase-merge', 'rebase-apply'];
  return own !== undefined && marks.some((name) => existsSync(join(own, name)));
}
