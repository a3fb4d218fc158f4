import type { SignedInAccount } from '../../data/account/signedInAccount.ts';
import { textField } from '../../shared/input.ts';
import { setAcceptedTosVersion, setUserRole } from './accountStamps.ts';

/** The back end's last clear answer to whether people other than the engineer may read questions. */
export interface ConsentSnapshot {
  readonly optedIn: boolean;
  /** Epoch milliseconds. */
  readonly verifiedAtMs: number;
}

/**
 * What the account has agreed to. It is only kept in memory, so every launch starts without permission.
 * It applies only to the token that was used to ask: with any other one, everything is unknown.
 */
export interface StreamCConsentStore {
  get(): ConsentSnapshot | undefined;
  /** Returns whether the text of questions may leave the machine now. */
  allowed(): boolean;
  /** Asks the back end once. Returns true if the answer was clear. Never fails. */
  refresh(): Promise<boolean>;
  /** Called with each clear answer. */
  onAnswer(listener: (optedIn: boolean) => void): void;
  acceptedTosVersion(): string | undefined;
  userRole(): string | undefined;
}

/** How long a "yes" is valid while the back end can't be asked. */
export const CONSENT_MAX_AGE_MS = 6 * 60 * 60 * 1000;

export function createStreamCConsentStore({
  account,
  now = Date.now,
}: {
  readonly account: Pick<SignedInAccount, 'getToken' | 'validate'>;
  readonly now?: () => number;
}): StreamCConsentStore {
  interface Answer extends ConsentSnapshot {
    readonly token: string;
    readonly tosVersion: string | undefined;
    readonly userRole: string | undefined;
  }
  let latest: Answer | undefined;
  const listeners: ((optedIn: boolean) => void)[] = [];
  const answer = () => (latest?.token === account.getToken() ? latest : undefined);

  return {
    get: answer,
    allowed() {
      const { optedIn = false, verifiedAtMs = 0 } = answer() ?? {};
      return optedIn && now() - verifiedAtMs <= CONSENT_MAX_AGE_MS;
    },
    async refresh() {
      const check = await account.validate();
      if (check.status !== 'ok') return false;
      const { token, reply } = check;
      const optedIn = reply['telemetryQuestionsOptIn'];
      // An older back end doesn't know the question, which isn't a refusal.
      if (typeof optedIn !== 'boolean') return false;
      latest = {
        token,
        optedIn,
        verifiedAtMs: now(),
        tosVersion: textField(reply, 'tosAcceptedVersion'),
        userRole: textField(reply, 'userRole'),
      };
      for (const listener of listeners) listener(optedIn);
      return true;
    },
    onAnswer: (listener) => void listeners.push(listener),
    acceptedTosVersion: () => answer()?.tosVersion,
    userRole: () => answer()?.userRole,
  };
}

interface AccountStamps {
  /** Updates the stamps of later telemetry lines. Returns true if the back end answered. */
  refresh(): Promise<boolean>;
}

export function createAccountStamps(store: StreamCConsentStore): AccountStamps {
  const stamp = () => {
    setAcceptedTosVersion(store.acceptedTosVersion());
    setUserRole(store.userRole());
  };
  return {
    async refresh() {
      // Another account's stamps are cleared before this one's are known.
      stamp();
      const isAnswered = await store.refresh();
      stamp();
      return isAnswered;
    },
  };
}
