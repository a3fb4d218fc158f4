import { errorText } from '../../shared/errors.ts';
import type { FetchFn } from '../../shared/http.ts';
import { asUserId, type UserId } from '../../shared/ids.ts';
import { textField, type UnknownRecord } from '../../shared/input.ts';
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
   * The account whose memory the page has open. None until all is known of it, and while the page works
   * for somebody else: background work then does nothing.
   */
  current(): Account | undefined;
  /** Told at each new `current` account, at once when there is one. */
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
}

export function createSignedInAccount(options: SignedInAccountOptions): SignedInAccount {
  const { webAppUrl, fetchFn = fetch, retryMs = 30_000 } = options;
  const tokenListeners: (() => void)[] = [];
  const watchers: { listener: (account: Account) => void; told: Account | undefined }[] = [];

  let token = options.initialToken || undefined;
  /** What the back end said of the token in force. */
  let reply: UnknownRecord | undefined;
  let account: Account | undefined;
  let namedUser: UserId | undefined;
  /** For a back end that doesn't say whose the token is. */
  let firstNamed: UserId | undefined;
  let formerOwner: UserId | undefined;
  let running: { token: string; check: Promise<TokenCheck> } | undefined;
  let retry: NodeJS.Timeout | undefined;

  /**
   * Whose the token is, by the back end's word. Where it has none, the first user counts who is named
   * while the token is held; but a token that took another's place may be its renewal, and then it
   * serves nobody else until a sign-out.
   */
  function owner(): UserId | undefined {
    if (!reply) return undefined;
    const isFree = formerOwner === undefined || formerOwner === firstNamed;
    return asUserId(textField(reply['user'], 'id')) || (isFree ? firstNamed : undefined);
  }

  function update(): void {
    const userId = owner();
    const name = textField(reply?.['user'], 'name')?.trim() || undefined;
    if (!token || !userId) account = undefined;
    else if (account?.userId !== userId || account.name !== name) account = { token, userId, name };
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
        formerOwner = next ? (account?.userId ?? formerOwner) : undefined;
        firstNamed = undefined;
        token = next || undefined;
        reply = undefined;
        update();
      }
      if (!token) return;
      if (watchers.length > 0) void validate();
      for (const listener of tokenListeners) tell(listener);
    },
    onToken: (listener) => void tokenListeners.push(listener),
    userNamed(userId) {
      namedUser = userId;
      if (token) firstNamed ??= userId;
      update();
    },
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

/** Listeners start their work and return; one that fails keeps no other from it. */
function tell(listener: () => void): void {
  try {
    listener();
  } catch (error) {
    console.error('[KELVO Desktop] auth-token listener failed:', errorText(error));
  }
}
