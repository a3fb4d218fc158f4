/*
 * Tests to whom a token is given, against a local web server whose back end can be made
 * unreachable or told not to name users. Each test starts with a new server and account, and some
 * replace the account to change its options. A token enters through `setToken`, is checked with
 * the back end and is then handed out by `tokenFor` to its owner alone, while `userNamed` says for
 * whom the page works. The checks are asynchronous, so tests await `tokenFor` or `validate`, or
 * poll with `vi.waitFor`.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';

import { afterEach, beforeEach, expect, test, vi } from 'vitest';

import { startWebServer, type WebServer } from '../../../web/server.ts';
import { createSettingsFile } from '../../shared/settingsFile.ts';
import { newTestFolder } from '../../shared/testFolder.ts';
import { type Account, createSignedInAccount, type SignedInAccount } from './signedInAccount.ts';

let web: WebServer;
let account: SignedInAccount;
/** Replies wait for this. */
let network: Promise<void>;
beforeEach(async () => {
  web = await startWebServer({ port: 0 });
  network = Promise.resolve();
  account = createSignedInAccount({
    webAppUrl: web.url,
    // The request is sent at once and only its reply is held back, so a test can change the token
    // while an answer is on its way. `network` is read after the fetch, so a test must replace it
    // before the reply arrives.
    fetchFn: async (...request) => {
      const reply = await fetch(...request);
      await network;
      return reply;
    },
  });
});
afterEach(() => web.close());

const mira: Account = {
  userId: 'mira-solberg',
  name: 'Mira Solberg',
  token: 'sample-token-mira-solberg',
};
const tomas: Account = {
  userId: 'tomas-okoro',
  name: 'Tomas Okoro',
  token: 'sample-token-tomas-okoro',
};
/**
 * The result is a pair, so `[undefined, token]` means that only the second user may use the
 * current token.
 */
const tokensFor = () => Promise.all([mira, tomas].map(({ userId }) => account.tokenFor(userId)));
const checks = () => web.backEnd.requests.filter((r) => r === 'GET /api/desktop/validate').length;

test('listeners are called with the account once everything about it is known', async () => {
  const reported: Account[] = [];
  account.onCurrent((now) => reported.push(now));
  account.setToken(mira.token);
  expect(account.current()).toBeUndefined();
  await vi.waitFor(() => expect(reported).toEqual([mira]));

  // The page sends it again at each launch and sign-in, when something may already be waiting.
  account.setToken(mira.token);
  // A token that is already confirmed is reported within `setToken`, so no waiting is needed here.
  expect(reported).toEqual([mira, mira]);
  await account.validate();
  const renewed = { ...mira, token: `${mira.token}.2` };
  account.setToken(renewed.token);
  await vi.waitFor(() => expect(reported).toEqual([mira, mira, renewed]));

  // The next account counts only once the page works for it.
  account.userNamed(mira.userId);
  account.setToken(tomas.token);
  // `tokenFor` already serves the second user, but `current()` stays empty while the page still
  // works for the first. Naming the second user then reports the account at once.
  expect(await tokensFor()).toEqual([undefined, tomas.token]);
  expect(account.current()).toBeUndefined();
  account.userNamed(tomas.userId);
  expect(reported).toEqual([mira, mira, renewed, tomas]);
  expect(account.current()).toEqual(tomas);

  const late = vi.fn();
  account.onCurrent(late);
  expect(late.mock.calls).toEqual([[tomas]]);
  account.setToken('');
  expect([account.current(), account.getToken()]).toEqual([undefined, undefined]);
  expect(await tokensFor()).toEqual([undefined, undefined]);

  // After a sign-out, no earlier requests count against the next account.
  account.setToken(mira.token);
  await vi.waitFor(() => expect(reported.at(-1)).toEqual(mira));
  account.setToken('');
  // A name that arrives while there is no token isn't kept as the page's user.
  account.userNamed(mira.userId);
  expect(account.pageUser()).toBeUndefined();
});

test('an answer about an earlier token says nothing about the current one', async () => {
  let release = () => {};
  network = new Promise((resolve) => (release = resolve));
  account.setToken(mira.token);
  const asked = tokensFor();
  account.setToken(tomas.token);
  release();
  // Both calls began under the first token, yet they resolve for the second: the outdated answer
  // is ignored, and the calls wait for the newer one.
  expect(await asked).toEqual([undefined, tomas.token]);
  // There is one check per token, although two `tokenFor` calls were waiting.
  expect(checks()).toBe(2);
});

test('while the back end doesn’t answer, a token belongs to nobody, and the question is repeated', async () => {
  account.setToken(mira.token);
  account.userNamed(mira.userId);
  // Both kinds of failure give the same status and leave the token set. That is why it finds its
  // owner below as soon as the back end is up, without another `setToken`.
  for (const availability of ['unreachable', 'unavailable'] as const) {
    web.availability = availability;
    expect(await tokensFor()).toEqual([undefined, undefined]);
    expect(await account.validate()).toEqual({ status: 'unreachable' });
  }
  web.availability = 'up';
  expect(await tokensFor()).toEqual([mira.token, undefined]);
  account.setToken('expired');
  expect(await account.validate()).toEqual({ status: 'unauthorized' });
  expect(await tokensFor()).toEqual([undefined, undefined]);
});

test('listeners are called when the back end can be reached again', async () => {
  // The short `retryMs` lets the next attempt happen while `vi.waitFor` is polling. The test
  // itself calls `validate` only once, during the failure.
  account = createSignedInAccount({ webAppUrl: web.url, initialToken: mira.token, retryMs: 20 });
  web.availability = 'unreachable';
  const listener = vi.fn();
  account.onCurrent(listener);
  await account.validate();
  expect(listener).not.toHaveBeenCalled();
  web.availability = 'up';
  await vi.waitFor(() => expect(listener.mock.calls).toEqual([[mira]]));
});

test('if the back end names no user, the token belongs to the first user named with it', async () => {
  web.backEnd.namesUsers = false;
  // This name comes before the token, so it gives no claim to it.
  account.userNamed(tomas.userId);
  account.setToken(mira.token);
  expect(await tokensFor()).toEqual([undefined, undefined]);
  account.userNamed(mira.userId);
  account.userNamed(tomas.userId);
  expect(await tokensFor()).toEqual([mira.token, undefined]);

  account.setToken(undefined);
  account.setToken(tomas.token);
  account.userNamed(tomas.userId);
  expect(await tokensFor()).toEqual([undefined, tomas.token]);
});

test('with a back end that names no user, a renewed token is distinguished from another person’s by their name', async () => {
  web.backEnd.namesUsers = false;
  account.setToken(mira.token);
  account.userNamed(mira.userId);
  const listener = vi.fn();
  account.onCurrent(listener);
  await vi.waitFor(() => expect(listener).toHaveBeenCalledWith(mira));

  // Nobody is using the window.
  const renewed = { ...mira, token: `${mira.token}.2` };
  account.setToken(renewed.token);
  // The renewed token isn't confirmed yet, so there is no current account, but the page's user is
  // remembered. The listener can therefore be called without another `userNamed`.
  expect([account.current(), account.pageUser()]).toEqual([undefined, mira.userId]);
  await vi.waitFor(() => expect(listener).toHaveBeenCalledWith(renewed));
  // The owner's name ties the renewed token to the first user, so a request that names someone
  // else doesn't move it.
  account.userNamed(tomas.userId);
  expect(await tokensFor()).toEqual([renewed.token, undefined]);

  // A request from the previous page may still arrive.
  account.setToken(tomas.token);
  account.userNamed(mira.userId);
  expect(await tokensFor()).toEqual([undefined, undefined]);
  account.userNamed(tomas.userId);
  expect(await tokensFor()).toEqual([undefined, tomas.token]);
  account.setToken('');
  expect(account.pageUser()).toBeUndefined();
});

test('after a restart, a back end that names no user still serves the user who was signed in, and nobody else', async () => {
  web.backEnd.namesUsers = false;
  const path = join(newTestFolder(), 'last-account.json');
  const restart = () => {
    // A new settings object for the same path carries over nothing but the file's content, as
    // after a real restart.
    const ownerFile = createSettingsFile(path);
    account = createSignedInAccount({ webAppUrl: web.url, ownerFile });
    const listener = vi.fn();
    account.onCurrent(listener);
    return listener;
  };
  const listener = restart();
  account.setToken(mira.token);
  account.userNamed(mira.userId);
  await vi.waitFor(() => expect(listener).toHaveBeenCalledWith(mira));
  // The next account reads its owner from this file, so the restart has to wait until the owner is
  // written.
  await vi.waitFor(() => expect(readFileSync(path, 'utf8')).toContain(mira.userId));

  // Nobody is using the window.
  const again = restart();
  account.setToken(mira.token);
  await vi.waitFor(() => expect(again).toHaveBeenCalledWith(mira));

  // The saved owner doesn't apply to another person's token, which belongs to nobody until its own
  // user is named.
  restart();
  account.setToken(tomas.token);
  expect(await tokensFor()).toEqual([undefined, undefined]);
  account.userNamed(tomas.userId);
  expect(await tokensFor()).toEqual([undefined, tomas.token]);
  account.setToken('');
  await vi.waitFor(() => expect(readFileSync(path, 'utf8')).toBe('{}'));
});

// The columns are the case, what the back end returns for `t1` and for `t2`, and whose `t2` is. An
// equal name is enough if no email contradicts it, but emails `a` and `b` mean two people. A
// changed name with the same email, or no details at all, leaves `t2` without an owner until the
// first user is named again.
test.each<[string, object, object, 'hers' | 'hers once named' | 'the next one’s']>([
  ['a name alone', { name: 'Mira' }, { name: 'Mira' }, 'hers'],
  [
    'a person with the same name',
    { name: 'Mira', email: 'a' },
    { name: 'Mira', email: 'b' },
    'the next one’s',
  ],
  ['another name', { name: 'Mira' }, { name: 'Tomas' }, 'the next one’s'],
  ['a new name', { name: 'Mira', email: 'a' }, { name: 'Mia', email: 'a' }, 'hers once named'],
  ['nothing', {}, {}, 'hers once named'],
])(
  'handles a back end that returns %s about a token’s owner',
  async (_case, before, after, whose) => {
    const users: Record<string, object> = { t1: before, t2: after };
    account = createSignedInAccount({
      webAppUrl: web.url,
      fetchFn: async (_url, init) => {
        const bearer = new Headers(init?.headers).get('authorization') ?? '';
        return Response.json({ user: users[bearer.replace('Bearer ', '')] });
      },
    });
    account.setToken('t1');
    account.userNamed(mira.userId);
    expect(await tokensFor()).toEqual(['t1', undefined]);
    account.setToken('t2');
    expect(await tokensFor()).toEqual([whose === 'hers' ? 't2' : undefined, undefined]);
    // The other user is named first, yet gets `t2` only in the rows that end with `the next
    // one’s`. In the others it goes to the first user, although she is named later.
    account.userNamed(tomas.userId);
    account.userNamed(mira.userId);
    const isNext = whose === 'the next one’s';
    expect(await tokensFor()).toEqual(isNext ? [undefined, 't2'] : ['t2', undefined]);
  },
);

test('each token is reported to every listener in turn, and a missing one to none', () => {
  const error = vi.spyOn(console, 'error').mockReturnValue();
  const heard: string[] = [];
  // Reading the token inside the listener shows that it is stored before the listeners are called.
  account.onToken(() => heard.push(`first ${account.getToken()}`));
  account.onToken(() => {
    throw new Error('down');
  });
  account.onToken(() => heard.push('last'));
  // The same token is reported both times, and the listener that throws doesn't keep the last one
  // from being called. Each call therefore adds two entries to `heard`, four in all, and the empty
  // token adds none.
  account.setToken('t1');
  account.setToken('t1');
  expect(heard).toEqual(['first t1', 'last', 'first t1', 'last']);
  expect(error.mock.calls[0]).toEqual(['[KELVO Desktop] auth-token listener failed:', 'down']);
  account.setToken('');
  expect(heard).toHaveLength(4);
  error.mockRestore();
});
