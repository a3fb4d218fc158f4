/*
 * Runs the whole uplink, from the source files to the back end, against a local web server. Tests
 * append lines to the files as the program would, call `drainNow`, and compare its counts with
 * what the back end has received. The clock and the network function are variables that a test
 * changes while the program runs. The folder outlives a restart, but the account object doesn't,
 * so a test has to sign in again before anything can be sent.
 */
import { appendFileSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

import { afterEach, beforeEach, expect, test, vi } from 'vitest';

import { startWebServer, type WebServer } from '../../../web/server.ts';
import { setAcceptedTosVersion, setUserRole } from '../../core/telemetry/accountStamps.ts';
import {
  createAccountStamps,
  createStreamCConsentStore,
} from '../../core/telemetry/consentStore.ts';
import { createSignedInAccount, type SignedInAccount } from '../../data/account/signedInAccount.ts';
import type { UserId } from '../../shared/ids.ts';
import { newTestFolder } from '../../shared/testFolder.ts';
import { startTelemetryUplink, type TelemetryUplink } from './startTelemetryUplink.ts';

const MIRA = 'mira-solberg';
const TOMAS = 'tomas-okoro';
const T0 = Date.UTC(2026, 7, 10, 9);

let web: WebServer;
let folder: string;
let clock: number;
let account: SignedInAccount;
let uplink: TelemetryUplink;
/** The connection between the program and the back end. */
let fetchFn: typeof fetch;

beforeEach(async () => {
  web = await startWebServer({ port: 0 });
  web.backEnd.questionConsents.set(MIRA, true);
  folder = newTestFolder();
  // `appendFileSync` creates a missing file, but not its folder.
  mkdirSync(join(folder, 'telemetry'));
  mkdirSync(join(folder, 'interactions'));
  clock = T0;
  fetchFn = fetch;
  start();
});
afterEach(async () => {
  uplink.stop();
  await web.close();
  // These stamps belong to their module and not to one account object, so they would carry over
  // into the next test.
  setAcceptedTosVersion(null);
  setUserRole(null);
});

/** Starts the program's side of the connection. */
function start(): void {
  const now = () => clock;
  // Looks up `fetchFn` at each request. Passing the variable itself would fix its present value,
  // and a test could no longer interrupt a running program.
  const viaNetwork: typeof fetch = (...request) => fetchFn(...request);
  account = createSignedInAccount({ webAppUrl: web.url, fetchFn: viaNetwork });
  const consent = createStreamCConsentStore({ account, now });
  uplink = startTelemetryUplink({
    userDataDir: folder,
    webAppUrl: web.url,
    account,
    appVersion: '1.2.3',
    consent,
    refreshConsent: createAccountStamps(consent).refresh,
    interactionsFolder: join(folder, 'interactions'),
    fetchFn: viaNetwork,
    now,
  })!;
}

function restart(): void {
  uplink.stop();
  start();
}

/** Does what the page does: sends the token first, then the user's id. */
async function signIn(userId: UserId): Promise<void> {
  // The token contains the user's id, by which a test below recognises the requests of one
  // account.
  account.setToken(`sample-token-${userId}`);
  account.userNamed(userId);
  await account.validate();
}

function writeEvent(fields: object): void {
  // The given fields come last, so a test can replace the time, even with something that isn't a
  // number.
  const line = JSON.stringify({ ts: clock, schemaVersion: 1, ...fields });
  appendFileSync(join(folder, 'telemetry', 'events.ndjson'), `${line}\n`);
}

/** By default, a question takes one second of the test's clock to answer. */
function ask(questionText: string, latencyMs = 1000): void {
  // Time passes before and after the record is written. The first question in a test gets `ts` T0
  // + 1000 and so counts as asked at T0, and the clock then stands at T0 + 2000, when the next one
  // is asked.
  clock += 1000;
  // The answer, the prompt, the tool's query and one of its hits all contain the word "secret", so
  // a single search shows whether any of them was sent.
  const record = {
    ts: clock,
    surface: 'card_thread',
    runId: 'run_1',
    questionText,
    answerText: 'a secret answer',
    userPrompt: 'a secret prompt',
    latencyMs,
    ok: true,
    toolTrace: [
      {
        tool: 'mcp__kelvo__grep',
        args: { query: 'secret' },
        result: { hits: ['a', 'secret'] },
        ok: true,
      },
    ],
    meetingId: 'm1',
  };
  appendFileSync(join(folder, 'interactions', 'm1.jsonl'), `${JSON.stringify(record)}\n`);
  clock += 1000;
}

/** Returns the questions that the back end has, each with its text or undefined. */
const questionsOf = (userId: UserId) =>
  web.backEnd
    .telemetryOf(userId)
    .filter(({ kind }) => kind === 'interaction')
    .map(({ questionText }) => questionText);

test('events that the back end accepts reach it exactly once, whatever happens to the program', async () => {
  const numbers = () => web.backEnd.telemetryOf(MIRA).map(({ turnIndex }) => turnIndex);
  // The id and version given here must not arrive: the collector sets its own over them.
  const write = (turnIndex: number) =>
    writeEvent({ kind: 'card_event', turnIndex, eventId: 'own', appVersion: '0.9' });
  write(1);
  writeEvent({ kind: 'agent_run' });
  writeEvent({ kind: 'card_event', ts: 'today' });
  // Only the first line counts. The kind `agent_run` isn't uploadable, and the last line has no
  // numeric time.
  expect(await uplink.drainNow()).toMatchObject({ collected: 1, accepted: 0, failed: false });

  await signIn(MIRA);
  for (const [index, availability] of (['unreachable', 'unavailable'] as const).entries()) {
    web.availability = availability;
    write(index + 2);
    expect(await uplink.drainNow()).toMatchObject({ accepted: 0, failed: true });
  }
  restart();
  web.availability = 'up';
  await signIn(MIRA);
  // Half a line is still being written.
  const file = join(folder, 'telemetry', 'events.ndjson');
  appendFileSync(file, '{"kind":"card_event","ts":1,');
  await uplink.drainNow();
  // The finished line has `ts` twice, and `JSON.parse` keeps the last one, so the event has the
  // current time and not 1, which would be too old to send.
  appendFileSync(file, `"ts":${clock},"turnIndex":9}\n`);
  await uplink.drainNow();
  expect(numbers()).toEqual([1, 2, 3, 9]);
  const [first] = web.backEnd.telemetryOf(MIRA);
  expect(first).toMatchObject({
    kind: 'card_event',
    ts: T0,
    appVersion: '1.2.3',
    schemaVersion: 1,
  });
  expect(first?.['eventId']).toMatch(/^[0-9a-f]{32}$/);

  // The same lines in a restored file are not new.
  const lines = readFileSync(file, 'utf8');
  writeFileSync(file, '');
  await uplink.drainNow();
  writeFileSync(file, lines);
  await uplink.drainNow();
  // Acknowledged events have left the spool, so it can't recognise them if they are read again.
  // The number stays at 4 because the same source and line give the same id.
  expect(numbers()).toHaveLength(4);
});

test('a question is sent only while its engineer allows it, and nothing else of its content ever is', async () => {
  await signIn(MIRA);
  ask('How long is the delay with sk-abcdef123456?');
  await uplink.drainNow();
  expect(questionsOf(MIRA)).toEqual(['How long is the delay with ***?']);
  const sent = JSON.stringify(web.backEnd.telemetryOf(MIRA));
  expect(sent).not.toContain('secret');
  expect(JSON.parse(sent)).toMatchObject([
    {
      surface: 'card_thread',
      latencyMs: 1000,
      userRole: 'engineer',
      toolTrace: [{ resultCount: 2 }],
    },
  ]);

  // Collected with consent and then delayed. Meanwhile consent is withdrawn and given again.
  fetchFn = (url, init) =>
    init?.method === 'POST' ? Promise.reject(new Error('down')) : fetch(url, init);
  // Only POST requests fail, so the event is already in the spool with its text, while the program
  // can still learn about changes of consent.
  ask('Held up');
  expect(await uplink.drainNow()).toMatchObject({ collected: 1, failed: true });
  web.backEnd.questionConsents.set(MIRA, false);
  ask('Not for you');
  await uplink.drainNow();
  web.backEnd.questionConsents.set(MIRA, true);
  fetchFn = fetch;
  // The "no" moved the start of the permitted time to T0 + 6000, and the "yes" does so again at
  // the same time. The two waiting questions, asked at T0 + 2000 and T0 + 4000, therefore lose
  // their text although consent is given again.
  await uplink.drainNow();
  ask('Again for you');
  await uplink.drainNow();
  expect(questionsOf(MIRA)).toEqual([
    'How long is the delay with ***?',
    undefined,
    undefined,
    'Again for you',
  ]);
});

test('a question asked before a "yes" or after a "no" stays here, even after a restart', async () => {
  web.backEnd.questionConsents.set(MIRA, false);
  await signIn(MIRA);
  await uplink.drainNow();
  ask('Under a no');
  // The refusal is stored in the spool, so a "yes" after the restart still counts as a change and
  // excludes what was asked before it.
  restart();
  await signIn(MIRA);
  ask('Not yet');
  web.backEnd.questionConsents.set(MIRA, true);
  await uplink.drainNow();
  // Written at T0 + 5000 after 5000 ms, so it was asked at T0, before the "yes" at T0 + 4000.
  // Going by `ts` alone would send its text.
  ask('Asked under a no, and answered under a yes', 5000);
  ask('Under a yes');
  await uplink.drainNow();
  expect(questionsOf(MIRA)).toEqual([undefined, undefined, undefined, 'Under a yes']);
});

test('a question from one engineer is never sent with another’s token or consent', async () => {
  web.backEnd.questionConsents.set(TOMAS, true);
  await signIn(MIRA);
  ask('Of Mira');
  await signIn(TOMAS);
  ask('Of Tomas');
  await uplink.drainNow();
  // The event of the earlier question still goes out with the new token, but without its text.
  expect(questionsOf(TOMAS)).toEqual([undefined, 'Of Tomas']);

  // Somebody who signs in while the back end can't identify anybody may still ask questions, even after
  // a restart.
  web.availability = 'unavailable';
  await signIn(MIRA);
  ask('Of Mira, unknown');
  restart();
  web.availability = 'up';
  // This is the second token since the owner was last known. Although the owner is the same as
  // before, the permitted time starts again, because the questions in between may be somebody
  // else's.
  await signIn(TOMAS);
  ask('Of Tomas again');
  await uplink.drainNow();
  expect(questionsOf(TOMAS).slice(2)).toEqual([undefined, 'Of Tomas again']);

  // A restart alone loses nothing.
  ask('Before the restart');
  restart();
  // Here there is only one new token since then, so the permitted time keeps its start.
  await signIn(TOMAS);
  await uplink.drainNow();
  expect(questionsOf(TOMAS).at(-1)).toBe('Before the restart');
});

test('a late answer about one account is not the next one’s consent', async () => {
  await signIn(MIRA);
  ask('Of Mira');
  let release = () => {};
  const late = new Promise<void>((resolve) => (release = resolve));
  // The back end gets each request at once. Only the replies to the first account are held back,
  // until `release` is called.
  fetchFn = async (url, init) => {
    const reply = await fetch(url, init);
    const isMira = new Headers(init?.headers).get('authorization')?.includes(MIRA);
    if (isMira) await late;
    return reply;
  };
  // Awaiting this here would never end, because the replies wait for `release` further down.
  const draining = uplink.drainNow();
  await signIn(TOMAS);
  ask('Of Tomas, who keeps his to himself');
  release();
  await draining;
  await uplink.drainNow();
  expect([questionsOf(MIRA), questionsOf(TOMAS)]).toEqual([[], [undefined, undefined]]);
});

test('events that the back end rejects don’t hold up those behind them', async () => {
  await signIn(MIRA);
  for (let n = 0; n < 450; n += 1) writeEvent({ kind: 'moment_flag', n });
  web.backEnd.refuses = ({ n }) => Number(n) < 430;
  // Rejected events aren't acknowledged, so they stay in the spool: 450 less the 20 accepted
  // leaves 430 for the next drain.
  expect(await uplink.drainNow()).toMatchObject({ sent: 450, accepted: 20, rejected: 430 });
  web.backEnd.refuses = () => false;
  expect(await uplink.drainNow()).toMatchObject({ sent: 430, accepted: 430 });
});

test.each([
  ['a web page', '<!doctype html><p>Please sign in to the hotel’s network</p>'],
  ['nothing', ''],
])('%s instead of an answer acknowledges nothing', async (_name, body) => {
  await signIn(MIRA);
  writeEvent({ kind: 'moment_flag' });
  // Replaced only after signing in, which needs real answers. The status is 200, so it is the
  // missing verdict that must make the drain fail.
  fetchFn = () => Promise.resolve(new Response(body, { status: 200 }));
  expect(await uplink.drainNow()).toMatchObject({ sent: 1, accepted: 0, failed: true });
  fetchFn = fetch;
  expect(await uplink.drainNow()).toMatchObject({ sent: 1, accepted: 1, failed: false });
});

test('events too large for any request are dropped, and old ones aren’t sent', async () => {
  await signIn(MIRA);
  // The padding alone reaches the limit for a body, so with its other fields this event fits into
  // no request. The next two fit, but not together.
  writeEvent({ kind: 'moment_flag', pad: 'x'.repeat(900_000) });
  writeEvent({ kind: 'moment_flag', pad: 'x'.repeat(500_000) });
  writeEvent({ kind: 'moment_flag', pad: 'x'.repeat(500_001) });
  // Exactly 14 days old is still sent; one millisecond more is too old.
  writeEvent({ kind: 'moment_flag', ts: clock - 14 * 86_400_000 });
  writeEvent({ kind: 'moment_flag', ts: clock - 14 * 86_400_000 - 1 });
  const requests = vi.fn();
  fetchFn = (url, init) => {
    // Counts only requests with a body, which leaves out those that merely ask for something.
    if (init?.body) requests(Buffer.from(init.body as string).length);
    return fetch(url, init);
  };
  // The collector checks neither size nor age, so all five are collected: three are sent, one has
  // expired and one is too large.
  expect(await uplink.drainNow()).toEqual({
    collected: 5,
    sent: 3,
    accepted: 3,
    rejected: 0,
    expired: 1,
    oversized: 1,
    failed: false,
  });
  // The small event still fits in beside the first large one, because packing continues past an
  // event that has to wait. The second large one needs its own request.
  expect(requests).toHaveBeenCalledTimes(2);
});
