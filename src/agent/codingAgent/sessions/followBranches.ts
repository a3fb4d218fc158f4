import { existsSync } from 'node:fs';
import { realpath } from 'node:fs/promises';
import { join } from 'node:path';

import { isRenamed } from '../git/refs.ts';
import { findWorktree, listCheckouts } from '../git/worktrees.ts';
import type { CodingSessionRecord } from '../record/codingSession.ts';
import type { SessionUpdates } from './sessionUpdates.ts';
import type { CodingAgentStore } from './store.ts';

/**
 * Follows what the engineer does in the sessions' worktrees: they rename branches, or check out none to try one
 * elsewhere. Any other branch there isn't the session's, and must not be deleted with it.
 */
export async function followBranches(
  store: CodingAgentStore,
  update: SessionUpdates['update'],
): Promise<void> {
  const sessions = store.sessions();
  for (const repoPath of new Set(sessions.map((session) => session.repoPath))) {
    if (repoPath === null) continue;
    const checkouts = await listCheckouts(repoPath);
    for (const session of sessions.filter((each) => each.repoPath === repoPath)) {
      const { ref, worktreePath, branch, detachedAt = null } = session;
      const place = await realpath(worktreePath).catch(() => undefined);
      const found = checkouts.find(({ path }) => path === place);
      if (!found) continue;
      const isOther = found.branch !== undefined && found.branch !== branch;
      const now = {
        branch:
          isOther && (await isRenamed(repoPath, branch, found.branch)) ? found.branch : branch,
        detachedAt:
          found.branch === undefined && !(await isRebasing(session)) ? found.commit : null,
      };
      if (now.branch !== branch || now.detachedAt !== detachedAt) await update(ref, now);
    }
  }
}

/** Until a rebase ends, git checks out no branch either. */
async function isRebasing({ repoPath, worktreePath }: CodingSessionRecord): Promise<boolean> {
  const own = (await findWorktree(repoPath ?? '', worktreePath)) ?? '';
  return ['rebase-merge', 'rebase-apply'].some((name) => existsSync(join(own, name)));
}
