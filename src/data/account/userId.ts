import type { UserId } from '../../shared/ids.ts';

/** Matches a string in angle brackets, or a folder name made from "<userId>". */
const PLACEHOLDER = /^(<[^>]*>|_user_?id_)$/i;

export function isPossibleUserId(userId: UserId): boolean {
  return userId.trim() !== '' && !PLACEHOLDER.test(userId.trim());
}

/**
 * Throws for an id that no user can have, before anything is created for it. Otherwise a wrong call
 * would leave a misleading folder and database behind.
 */
export function assertValidUserId(userId: UserId): void {
  if (isPossibleUserId(userId)) return;
  const shown = JSON.stringify(userId);
  if (userId.trim() === '') {
    throw new Error(
      `[partitionGuard] Invalid userId: must be a non-empty string (got ${shown}). ` +
        'This is a bug in the caller — fix the source, not this guard.',
    );
  }
  throw new Error(
    `[partitionGuard] Placeholder userId rejected: ${shown}. ` +
      'This is a template string that was never substituted with a real user identity. ' +
      'Fix the call site — do not create a partition for a placeholder.',
  );
}
