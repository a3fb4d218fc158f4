import { errorText } from '../../shared/errors.ts';
import type { FetchFn } from '../../shared/http.ts';
import type { UserId } from '../../shared/ids.ts';
import { textField, type UnknownRecord, userIdOf } from '../../shared/input.ts';
import type { SettingsFile } from '../../shared/settingsFile.ts';
import { type Owner, type OwnerClues, ownerOf, personIn } from './tokenOwner.ts';
import { type TokenCheck, validateToken } from './validateToken.ts';

/** Who is signed in. A different token, user or name makes a new object. */
export interface Account {
  /**
   * The bearer token for the back end, which files what it receives under this user, and answers with
   * their data.
   */
  readonly token: string;
  readonly userId: UserId;
  /** Undefined if the back end doesn't know one. */
  readonly name: string | undefined;
}

/**
 * The signed-in account, and the only place that holds the back end's token. The token is set by the
 * page, kept in memory, never logged, and never returned to the page. Ask again for each request, and
 * don't store a copy.
 */
export interface SignedInAccount {
  /**
   * Returns the current token without checking its owner. Only for requests that don't concern a user.
   */
  getToken(): string | undefined;
  /** Replaces the token. Undefined signs out, and the page then works for nobody. */
  setToken(token: string | undefined): void;
  /** Called for each token that the page sets, before its owner is known. */
  onToken(listener: () => void): void;
  /** Called when nobody is signed in any more. */
  onSignedOut(listener: () => void): void;

  /**
   * From now on, the page works for this user. Call this when a request arrives, never with its answer.
   */
  userNamed(userId: UserId): void;
  /**
   * Returns the user for whom the page works while somebody is signed in. Anything started now is
   * theirs, even before the owner of the token is known.
   */
  pageUser(): UserId | undefined;
  /**
   * Returns the account whose memory the page has open. Undefined until everything about it is known,
   * and while the page works for somebody else. Background work does nothing then.
   */
  current(): Account | undefined;
  /**
   * Called with each new `current` account, and again whenever the page sends the same token, as a
   * signal to check what is waiting at the back end. Called immediately if there already is one.
   */
  onCurrent(listener: (account: Account) => void): void;
  /**
   * Returns the token if it belongs to this user, otherwise undefined. Asks the back end first if that
   * isn't known yet.
   */
  tokenFor(userId: UserId): Promise<string | undefined>;

  /** Asks the back end about the token again. Overlapping requests share the answer. */
  validate(): Promise<TokenCheck>;
}

interface SignedInAccountOptions {
  readonly webAppUrl: string;
  readonly initialToken?: string | undefined;
  readonly fetchFn?: FetchFn;
  /** When to ask again for listeners that are waiting for an answer. */
  readonly retryMs?: number;
  /**
   * Remembers the owner of the token across restarts, for a back end that returns no ids. That way, the
   * phone is served even before anybody uses the window.
   */
  readonly ownerFile?: SettingsFile;
}

/** What is known while one token is set. The next token starts afresh. */
interface Session extends OwnerClues {
  readonly token: string | undefined;
  readonly named: Set<UserId>;
  reply: UnknownRecord | undefined;
  /** Null after a sign-out, when even the last run's owner no longer counts. */
  former: Owner | null | undefined;
  /** Undefined until the owner is known. */
  account: Account | undefined;
}

export function createSignedInAccount(options: SignedInAccountOptions): SignedInAccount {
  const { webAppUrl, fetchFn = fetch, retryMs = 30_000, ownerFile } = options;
  const tokenListeners: (() => void)[] = [];
  const signOutListeners: (() => void)[] = [];
  const watchers: { listener: (account: Account) => void; lastReported: Account | undefined }[] =
    [];

  let session = newSession(options.initialToken || undefined, undefined);
  let namedUser: UserId | undefined;
  let running: { token: string; check: Promise<TokenCheck> } | undefined;
  let retry: NodeJS.Timeout | undefined;
  const recalled = ownerFile?.load().then((value) => {
    const userId = userIdOf(value);
    if (!userId || session.account || session.former !== undefined) return;
    session.former = { userId, ...personIn({ user: value }), isOfLastRun: true };
    update();
  });
  const remember = (owner: object): void => {
    void recalled?.then(() => ownerFile?.save(owner)).catch(() => undefined);
  };

  function update(): void {
    const { token, reply, account } = session;
    const userId = ownerOf(session);
    const { name } = personIn(reply);
    if (!token || !userId) session.account = undefined;
    else if (account?.userId !== userId || account.name !== name) {
      session.account = { token, userId, name };
      if (!textField(reply?.['user'], 'id')) remember({ userId, ...personIn(reply) });
    }
    for (const watcher of watchers) {
      const now = current();
      if (watcher.lastReported === now) continue;
      watcher.lastReported = now;
      if (now) callSafely(() => watcher.listener(now));
    }
  }

  function current(): Account | undefined {
    const { account } = session;
    return namedUser === undefined || namedUser === account?.userId ? account : undefined;
  }

  async function check(asked: string): Promise<TokenCheck> {
    const result = await validateToken(fetchFn, webAppUrl, asked);
    // This answer says nothing about a token that has arrived since.
    if (asked !== session.token) return await validate();
    if (result.status === 'ok') {
      session.reply = result.reply;
      update();
    } else if (!session.reply && watchers.length > 0) {
      clearTimeout(retry);
      retry = setTimeout(() => void validate(), retryMs).unref();
    }
    return result;
  }

  async function validate(): Promise<TokenCheck> {
    const { token } = session;
    if (!token) return { status: 'unauthorized' };
    if (running?.token === token) return running.check;
    const started = { token, check: check(token) };
    running = started;
    const result = await started.check;
    if (running === started) running = undefined;
    return result;
  }

  return {
    getToken: () => session.token,
    setToken(next) {
      // The next user to sign in is served immediately, not only from their first request.
      if (!next) namedUser = undefined;
      if ((next || undefined) !== session.token) {
        if (!next) remember({});
        session = next ? newSession(next, lastOwner(session)) : newSession(undefined, null);
        update();
        if (!next) signOutListeners.forEach(callSafely);
      }
      if (!session.token) return;
      for (const listener of tokenListeners) callSafely(listener);
      for (const watcher of watchers) watcher.lastReported = undefined;
      update();
      if (watchers.length > 0) void validate();
    },
    onToken: (listener) => void tokenListeners.push(listener),
    onSignedOut: (listener) => void signOutListeners.push(listener),
    userNamed(userId) {
      namedUser = userId;
      if (session.token) session.named.add(userId);
      update();
    },
    pageUser: () => (session.token ? (namedUser ?? session.account?.userId) : undefined),
    current,
    onCurrent(listener) {
      watchers.push({ listener, lastReported: undefined });
      if (!session.account) void validate();
      update();
    },
    async tokenFor(userId) {
      if (!session.reply) await validate();
      const { account } = session;
      return account?.userId === userId ? account.token : undefined;
    },
    validate,
  };
}

const newSession = (token: string | undefined, former: Session['former']): Session => ({
  token,
  named: new Set(),
  reply: undefined,
  former,
  account: undefined,
});

/** Returns the owner of the session's token, or, if that isn't known, of the one before. */
const lastOwner = ({ account, reply, former }: Session): Session['former'] =>
  account ? { userId: account.userId, ...personIn(reply) } : former;

/** Listeners start their work and return. One that fails doesn't affect the others. */
function callSafely(listener: () => void): void {
  try {
    listener();
  } catch (error) {
    console.error('[KELVO Desktop] auth-token listener failed:', errorText(error));
  }
}
