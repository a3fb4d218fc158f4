import type { SignedInAccount } from '../../../data/account/signedInAccount.ts';
import type { UserId } from '../../../shared/ids.ts';
import { textField, userIdOf } from '../../../shared/input.ts';
import type { SettingsFile } from '../../../shared/settingsFile.ts';

/** What transcripts and action items call the engineer. */
export interface SelfNames {
  /** Returns the user's name from their account or, until that is known, the last one it had. */
  of(userId: UserId | undefined): string | undefined;
}

export function createSelfNames(
  account: Pick<SignedInAccount, 'current' | 'onCurrent'>,
  file: SettingsFile,
  now: () => Date = () => new Date(),
): SelfNames {
  let last: { readonly userId: UserId; readonly name: string } | undefined;
  const stored = file.load().then((value) => {
    const [userId, name] = [userIdOf(value), textField(value, 'name')?.trim()];
    if (userId && name) last ??= { userId, name };
  });
  account.onCurrent(({ userId, name }) => {
    if (!name) return;
    last = { userId, name };
    // If a save came before the file has been read, it would take the file for a damaged one.
    void stored
      .then(() => file.save({ name, resolvedAt: now().toISOString(), userId }))
      .catch(() => undefined);
  });
  return {
    of(userId = account.current()?.userId) {
      return last?.userId === userId ? last?.name : undefined;
    },
  };
}
