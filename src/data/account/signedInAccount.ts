import { errorText } from '../../shared/errors.ts';
import type { FetchFn } from '../../shared/http.ts';
import { asUserId, type UserId } from '../../shared/ids.ts';
import { textField, type UnknownRecord, userIdOf } from '../../shared/input.ts';
import type { SettingsFile } from '../../shared/settingsFile.ts';
import { type TokenCheck, validateToken } from './validateToken.ts';

/** Who is signed in. Another token, user or name makes another value. */
export interface Account {
  /** The back end's bearer: it files what it receives under this user, and answers with their data. */
  readonly token: string;
  readonly userId: UserId;
  /** None when the back end knows none. */
  readonly name: string | undefined;
}

/**
 * The signed-in account, and the only place of the back end's token: in memory, set by the page, never
 * logged and never handed back to it. Ask at each request and keep no copy.
 */
export interface SignedInAccount {
  /** The token in force, whosever it is: only for requests that concern no user. */
  getToken(): string | undefined;
  /** Replaces the token; none signs out, and then the page works for nobody. */
  setToken(token: string | undefined): void;
  /** Told at each token that the page sets, before it is known whose it is. */
  onToken(listener: () => void): void;

  /** The page works for this user from now on. Call it as a request arrives, never with its answer. */
  userNamed(userId: UserId): void;
  /**
   * For whom the page works while somebody is signed in. What is begun now is theirs, also before it is
   * known whose the token is.
   */
  pageUser(): UserId | undefined;
  /**
   * The account whose memory the page has open. None until all is known of it, and while the page works
   * for somebody else: background work then does nothing.
   */
  current(): Account | undefined;
  /**
   * Told at each new `current` account, and of the same one whenever the page hands over its token: what
   * waits at the back end is looked for then. At once when there is one.
   */
  onCurrent(listener: (account: Account) => void): void;
  /** The token when it is this user's, else none. Asks the back end first when that isn't known yet. */
  tokenFor(userId: UserId): Promise<string | undefined>;

  /** Asks the back end about the token anew. Requests that overlap share the answer. */
  validate(): Promise<TokenCheck>;
}

export interface SignedInAccountOptions {
  readonly webAppUrl: string;
  readonly initialToken?: string | undefined;
  readonly fetchFn?: FetchFn;
  /** When to ask again for listeners who wait for an answer. */
  readonly retryMs?: number;
  /**
   * Remembers over a restart whose the token was, for a back end that gives no ids: the phone is served
   * again before anybody uses the window.
   */
  readonly ownerFile?: SettingsFile;
}

/** What the back end says of whoever a token belongs to. */
interface Person {
  readonly name: string | undefined;
  readonly email: string | undefined;
}

interface Owner extends Person {
  readonly userId: UserId;
  /** Signed in when the program ended. Anybody may have come since, also without a sign-out. */
  readonly isOfLastRun?: boolean;
}

export function createSignedInAccount(options: SignedInAccountOptions): SignedInAccount {
  const { webAppUrl, fetchFn = fetch, retryMs = 30_000, ownerFile } = options;
  const tokenListeners: (() => void)[] = [];
  const watchers: { listener: (account: Account) => void; told: Account | undefined }[] = [];

  let token = options.initialToken || undefined;
  /** What the back end said of the token in force. */
  let reply: UnknownRecord | undefined;
  let account: Account | undefined;
  let namedUser: UserId | undefined;
  /** For a back end that gives no ids: whom the page named under this token, the first one first. */
  const named = new Set<UserId>();
  /** The same: whose the token was that this one replaced without a sign-out. */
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
   * Whose the token is, by the back end's word. Where that has no id, it is the first user's who is named
   * while the token is held. A token that took another's place may be its renewal, and then it is the same
   * person's: the next user's memory must not get what the back end knows of them.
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
      if (watcher.told === now) continue;
      watcher.told = now;
      if (now) tell(() => watcher.listener(now));
    }
  }

  function current(): Account | undefined {
    return namedUser === undefined || namedUser === account?.userId ? account : undefined;
  }

  async function check(asked: string): Promise<TokenCheck> {
    const result = await validateToken(fetchFn, webAppUrl, asked);
    // It says nothing of a token that has come since.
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
      // Whoever signs in next is served at once, not only from their first request on.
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
      for (const listener of tokenListeners) tell(listener);
      for (const watcher of watchers) watcher.told = undefined;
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
      watchers.push({ listener, told: undefined });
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

/** None when too little is known of them. */
function isSamePerson(a: Person, b: Person): boolean | undefined {
  const haveAddresses = a.email !== undefined && b.email !== undefined;
  if (haveAddresses && a.email !== b.email) return false;
  if (!a.name || !b.name) return undefined;
  if (a.name === b.name) return true;
  // Somebody with another name, or two who share an address.
  return haveAddresses ? undefined : false;
}

/** Listeners start their work and return; one that fails keeps no other from it. */
function tell(listener: () => void): void {
  try {
    listener();
  } catch (error) {
    console.error('[KELVO Desktop] auth-token listener failed:', errorText(error));
  }
}
