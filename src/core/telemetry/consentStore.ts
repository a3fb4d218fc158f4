import type { SignedInAccount } from '../../data/account/signedInAccount.ts';
import { textField } from '../../shared/input.ts';
import { setAcceptedTosVersion, setUserRole } from './accountStamps.ts';

/** The back end's last definite word on whether questions may be read by others than the engineer. */
export interface ConsentSnapshot {
  readonly optedIn: boolean;
  /** Epoch milliseconds. */
  readonly verifiedAtMs: number;
}

/**
 * What the account agreed to. Only in memory, so that each launch begins without a permission, and only
 * for the token that was asked about: with another one all of it reads as unknown.
 */
export interface StreamCConsentStore {
  get(): ConsentSnapshot | undefined;
  /** Whether the text of questions may leave the machine now. */
  allowed(): boolean;
  /** Asks the back end once; true when it gave a definite answer. Never fails. */
  refresh(): Promise<boolean>;
  /** Told each definite answer. */
  onAnswer(listener: (optedIn: boolean) => void): void;
  acceptedTosVersion(): string | undefined;
  userRole(): string | undefined;
}

/** How long a yes holds while nobody can be asked. */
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
      // An older back end doesn't know the question: that is no refusal.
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

export interface AccountStamps {
  /** Brings the stamps of later telemetry lines up to date; true when the back end answered. */
  refresh(): Promise<boolean>;
}

export function createAccountStamps(store: StreamCConsentStore): AccountStamps {
  const stamp = () => {
    setAcceptedTosVersion(store.acceptedTosVersion());
    setUserRole(store.userRole());
  };
  return {
    async refresh() {
      // Another account's are gone before its own are known.
      stamp();
      const isAnswered = await store.refresh();
      stamp();
      return isAnswered;
    },
  };
}
