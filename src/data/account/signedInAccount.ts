import { errorText } from '../../shared/errors.ts';
import type { FetchFn } from '../../shared/http.ts';
import { asUserId, type UserId } from '../../shared/ids.ts';
import { textField, type UnknownRecord, userIdOf } from '../../shared/input.ts';
import type { SettingsFile } from '../../shared/settingsFile.ts';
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

export interface SignedInAccountOptions {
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

/** What the back end says about the owner of a token. */
interface Person {
  readonly name: string | undefined;
  readonly email: string | undefined;
}

interface Owner extends Person {
  readonly userId: UserId;
  /**
   * Was signed in when the program ended. Somebody else may have come since, even without a sign-out.
   */
  readonly isOfLastRun?: boolean;
}

export function createSignedInAccount(options: SignedInAccountOptions): SignedInAccount {
  const { webAppUrl, fetchFn = fetch, retryMs = 30_000, ownerFile } = options;
  const tokenListeners: (() => void)[] = [];
  const watchers: { listener: (account: Account) => void; lastReported: Account | undefined }[] =
    [];

  let token = options.initialToken || undefined;
  /** What the back end said about the current token. */
  let reply: UnknownRecord | undefined;
  let account: Account | undefined;
  let namedUser: UserId | undefined;
  /**
   * For a back end that returns no ids: the users that the page has named with this token, in order.
   */
  const named = new Set<UserId>();
  /**
   * Also for such a back end: the owner of the previous token, if it was replaced without a sign-out.
   */
  let former: Owner | undefined;
  let running: { token: string; check: Promise<TokenCheck> } | undefined;
  let retry: NodeJS.Timeout | undefined;
  let isSignedOut = false;
  const recalled = ownerFile?.load().then((value) => {
    const userId = userIdOf(value);
    if (!userId || account || former || isSignedOut) return;
    former = { userId, ...personIn({ user: value }), isOfLastRun: true };
    update();
  });
  const remember = (owned: object): void => {
    void recalled?.then(() => ownerFile?.save(owned)).catch(() => undefined);
  };

  /**
   * Returns the owner of the token, according to the back end. If its answer has no id, that is the
   * first user named while the token is set. A token that replaces another may be its renewal, and then
   * it belongs to the same person: the next user's memory must not receive what the back end knows
   * about them.
   */
  function owner(): UserId | undefined {
    if (!reply) return undefined;
    const userId = asUserId(textField(reply['user'], 'id'));
    if (userId) return userId;
    if (!former) return [...named][0];
    const formerId = former.userId;
    const isRenewed = isSamePerson(former, personIn(reply));
    if (former.isOfLastRun) return isRenewed ? formerId : [...named][0];
    if (isRenewed === undefined) return named.has(formerId) ? formerId : undefined;
    return isRenewed ? formerId : [...named].find((each) => each !== formerId);
  }

  function update(): void {
    const userId = owner();
    const { name } = personIn(reply);
    if (!token || !userId) account = undefined;
    else if (account?.userId !== userId || account.name !== name) {
      account = { token, userId, name };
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
    return namedUser === undefined || namedUser === account?.userId ? account : undefined;
  }

  async function check(asked: string): Promise<TokenCheck> {
    const result = await validateToken(fetchFn, webAppUrl, asked);
    // This answer says nothing about a token that has arrived since.
    if (asked !== token) return await validate();
    if (result.status === 'ok') {
      reply = result.reply;
      update();
    } else if (!reply && watchers.length > 0) {
      clearTimeout(retry);
      retry = setTimeout(() => void validate(), retryMs).unref();
    }
    return result;
  }

  async function validate(): Promise<TokenCheck> {
    if (!token) return { status: 'unauthorized' };
    if (running?.token === token) return running.check;
    const started = { token, check: check(token) };
    running = started;
    const result = await started.check;
    if (running === started) running = undefined;
    return result;
  }

  return {
    getToken: () => token,
    setToken(next) {
      // The next user to sign in is served immediately, not only from their first request.
      if (!next) namedUser = undefined;
      if ((next || undefined) !== token) {
        if (!next) {
          former = undefined;
          isSignedOut = true;
          remember({});
        } else if (account) former = { userId: account.userId, ...personIn(reply) };
        named.clear();
        token = next || undefined;
        reply = undefined;
        update();
      }
      if (!token) return;
      for (const listener of tokenListeners) callSafely(listener);
      for (const watcher of watchers) watcher.lastReported = undefined;
      update();
      if (watchers.length > 0) void validate();
    },
    onToken: (listener) => void tokenListeners.push(listener),
    userNamed(userId) {
      namedUser = userId;
      if (token) named.add(userId);
      update();
    },
    pageUser: () => (token ? (namedUser ?? account?.userId) : undefined),
    current,
    onCurrent(listener) {
      watchers.push({ listener, lastReported: undefined });
      if (!account) void validate();
      update();
    },
    async tokenFor(userId) {
      if (!reply) await validate();
      return account?.userId === userId ? account.token : undefined;
    },
    validate,
  };
}

function personIn(reply: UnknownRecord | undefined): Person {
  const read = (name: string) => textField(reply?.['user'], name)?.trim() || undefined;
  return { name: read('name'), email: read('email') };
}

/** Returns undefined if too little is known about them. */
function isSamePerson(a: Person, b: Person): boolean | undefined {
  const haveAddresses = a.email !== undefined && b.email !== undefined;
  if (haveAddresses && a.email !== b.email) return false;
  if (!a.name || !b.name) return undefined;
  if (a.name === b.name) return true;
  // Either somebody with another name, or two people who share an address.
  return haveAddresses ? undefined : false;
}

/** Listeners start their work and return. One that fails doesn't affect the others. */
function callSafely(listener: () => void): void {
  try {
    listener();
  } catch (error) {
    console.error('[KELVO Desktop] auth-token listener failed:', errorText(error));
  }
}
