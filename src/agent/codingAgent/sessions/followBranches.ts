import { realpath } from 'node:fs/promises';

import { isRenamed } from '../git/refs.ts';
import { listCheckouts } from '../git/worktrees.ts';
import type { CodingSessionRecord } from '../record/codingSession.ts';
import type { SessionUpdates } from './sessionUpdates.ts';

/**
 * Follows what the engineer does in the sessions' worktrees: they rename branches, or check out none to try one
 * elsewhere, or during a rebase. Any other branch there isn't the session's, and must not be deleted with it.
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
      const now = { branch: isFollowed ? other : branch, detachedAt: other ? null : commit };
      if (now.branch === branch && now.detachedAt === detachedAt) continue;
      await update(ref, now);
      notify({ type: 'sessions' });
    }
  }
}
