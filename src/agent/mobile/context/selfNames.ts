import type { SignedInAccount } from '../../../data/account/signedInAccount.ts';
import type { UserId } from '../../../shared/ids.ts';
import { textField, userIdOf } from '../../../shared/input.ts';
import type { SettingsFile } from '../../../shared/settingsFile.ts';

/** How the engineer is called where transcripts and action items speak of them. */
export interface SelfNames {
  /** The user's own name: their account's, and until that is known the one that it had last. */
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
    // Before the file was read, a save would take it for a damaged one.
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
