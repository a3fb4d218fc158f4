/*
 * Plays the phone against a relay held in memory: a test puts rows into `relay.rows`, calls
 * `drain`, and then looks at the runs, the store and what was `posted`. Most of the cases turn on
 * timing, such as a reply that crosses a new question, a relay that is out of reach or a program
 * that starts again. `relay.userId` is the account that is signed in, and changing it in the
 * middle of a test stands for signing out or for somebody else signing in.
 */
import { cp } from 'node:fs/promises';
import { basename, join } from 'node:path';

import { afterEach, beforeEach, expect, test, vi } from 'vitest';

import { newTestFolder } from '../../../shared/testFolder.ts';
import { newTestRepository } from '../../../shared/testRepository.ts';
import type { CodingAgentEvent } from '../record/relayContract.ts';
import { setUpSessions } from './testSetUp.ts';

/**
 * Holds one line per call of `console.warn`. The drain warns once for each row that fails, so
 * counting the matching lines counts the failed rows.
 */
let warnings: string[];
beforeEach(() => {
  warnings = [];
  vi.spyOn(console, 'log').mockReturnValue();
  vi.spyOn(console, 'warn').mockImplementation((...words) => void warnings.push(words.join(' ')));
});
afterEach(() => vi.restoreAllMocks());

/**
 * Keeps counting across the tests, so that no two rows made by `row` share an id unless a test
 * sets one. A repeated id would be skipped as already handled.
 */
let lastRow = 0;
const row = (type: string, data = {}, own: Partial<CodingAgentEvent> = {}): CodingAgentEvent => ({
  id: `phone-${(lastRow += 1)}`,
  from: 'phone',
  sessionRef: 's1',
  type,
  data,
  ...own,
});
/**
 * A tap on a card comes back as the desktop's own row with a `response` added. That is why `from`
 * is `desktop`, which sends it to the drain's handling of responses.
 */
const tap = (action: string, rest = {}) =>
  row('confirm', {}, { from: 'desktop', response: { action, ...rest } });

test('the phone makes a request, changes it, and then starts and follows a session', async () => {
  const { relay, drain, posted, run, store, sessions, until } = await setUpSessions();
  const conversation = { id: 'c1', turns: 3 };
  relay.rows = [row('start', { request: 'Fix it', target: 'QPX', conversation })];
  // Both calls share one pass, so the relay is asked once and the card is posted once.
  await Promise.all([drain(), drain()]);
  expect(relay).toMatchObject({ asked: 1, rows: [] });
  expect(posted).toMatchObject([
    { userId: 'aase', ref: 's1', type: 'confirm', data: { request: 'Fix it', problem: null } },
  ]);
  expect(posted[0]?.data).not.toHaveProperty('ref');
  expect(store.draft('s1')).toMatchObject({ conversation, origin: 'phone' });

  relay.rows = [tap('edit', { request: 'Fix the footer' }), tap('start'), tap('start')];
  await drain();
  const first = await run(0);
  expect(first.request).toBe('Fix the footer');
  const answer = first.ask({ question: 'Which one?' });
  // The drain notes which questions are on the phone before it fetches rows. If the reply were
  // fetched sooner, it would become ordinary input and `answer` would stay open.
  await until(() => sessions.questionsOnPhone().size);
  // Rows are handled in their order, so the question gets its answer before the interrupt stops
  // the run.
  relay.rows = [row('reply', { text: 'The first' }), row('interrupt')];
  await drain();
  expect(await answer).toBe('The first');
  expect(first.isStopped).toBe(true);
  await until(() => !sessions.isActive());

  // No draft is left to start by now. The failure comes back as another confirm card with the
  // reason in `problem`, not just as a line in the log.
  relay.rows = [tap('start')];
  await drain();
  expect(posted.at(-1)).toMatchObject({
    type: 'confirm',
    data: { problem: "Couldn't start: That confirm card has expired. Ask again." },
  });
});

test('a ticket is enough for a request from the phone', async () => {
  const { relay, drain, store } = await setUpSessions();
  // The key is trimmed and put in capitals, so ` qpx-7` becomes `QPX-7`, and the empty request is
  // replaced by one made from that key.
  relay.rows = [row('start', { request: '', ticketKey: ' qpx-7' })];
  await drain();
  expect(store.draft('s1')).toMatchObject({ request: 'Do QPX-7.', ticketKey: 'QPX-7' });
});

test('a changed request stays in its repository, even if another folder has the same name', async () => {
  const { relay, drain, store, repository } = await setUpSessions();
  const other = join(newTestFolder(), basename(repository.folder));
  await cp(repository.folder, other, { recursive: true });
  await store.setRepo('OTHER', other);
  relay.rows = [row('start', { request: 'Fix it', target: 'other' })];
  await drain();
  // Both folders have the same name, so the name in the draft can't tell them apart. The edit
  // finds the repository by its path, which leads back to `OTHER`.
  relay.rows = [tap('edit', { request: 'Fix the footer' })];
  await drain();
  expect(store.draft('s1')).toMatchObject({ request: 'Fix the footer', repoPath: other });
});

test('the phone gets the reason in one line if a session can’t start', async () => {
  const repository = await newTestRepository();
  const { relay, drain, posted, store } = await setUpSessions({ repository });
  // Prepares and starts in a single pass, so the last thing posted is the card that reports the
  // failed start.
  const problemOfStart = async (): Promise<unknown> => {
    relay.rows = [row('start', { request: 'Fix it', target: 'QPX' }), tap('start')];
    await drain();
    return posted.at(-1)?.data['problem'];
  };
  expect(await problemOfStart()).toMatch(/^Couldn't start: \S+ has no commit yet to start from\.$/);
  await store.setRepo('QPX', newTestFolder());
  expect(await problemOfStart()).toMatch(/^Couldn't start: fatal: not a git repository/);
});

test('a row is handled only once, even if the relay hands it out again', async () => {
  const { relay, drain, start, run, runs, folder, repository, sessions, until } =
    await setUpSessions();
  (await start()).end();
  await until(() => !sessions.isActive());
  // The relay now keeps its rows after a pass, as when the report that they were handled doesn't
  // get through.
  relay.isConsuming = false;
  relay.rows = [row('reply', { text: 'And the header' })];
  await drain();
  // The reply came after the first run had ended, so it began a second one. The next drain gets
  // the same row again and must not begin a third.
  (await run(1)).end();
  await until(() => !sessions.isActive());
  await drain();
  expect(runs).toHaveLength(2);

  // The same folder stands for a restart: the ids of handled rows must have been written there.
  // Once this relay takes the report, they are no longer needed and are deleted.
  const next = await setUpSessions({ folder, repository });
  next.relay.rows = relay.rows;
  await next.drain();
  expect(next.relay.rows).toEqual([]);
  expect(next.store.handledRows()).toEqual([]);
  expect(next.runs).toHaveLength(0);
});

test('a full disk doesn’t hold up any rows', async () => {
  const { relay, drain, start, store } = await setUpSessions();
  const run = await start();
  vi.spyOn(console, 'error').mockReturnValue();
  vi.spyOn(store, 'putHandledRow').mockRejectedValue(new Error('ENOSPC'));
  // The interrupt comes second, so the run is stopped only if the failed write for the reply
  // didn't end the pass.
  relay.rows = [row('reply', { text: 'And the header' }), row('interrupt')];
  await drain();
  expect([run.isStopped, relay.rows]).toEqual([true, []]);
});

test('another account’s phone can’t reach a session, and malformed rows are skipped', async () => {
  const { relay, drain, start, posted } = await setUpSessions();
  const run = await start();
  relay.userId = 'tomas';
  const answer = vi.fn();
  void run.ask({ question: 'Which one?' }).then(answer);
  // Four of these rows, `dance` among them, name `s1` and fail because it belongs to `aase`. The
  // other two fail for their malformed reference and their missing request.
  relay.rows = [
    row('reply', { text: 'Mine' }),
    row('interrupt'),
    row('start', { request: 'Take it over' }),
    row('start', { request: 'Escape' }, { sessionRef: '../../x' }),
    row('start', {}, { sessionRef: 's2' }),
    row('dance'),
  ];
  await drain();
  // Failed rows are consumed as well, otherwise they would come back with each pass.
  expect(relay.rows).toEqual([]);
  expect(warnings.filter((line) => line.includes('relay event failed'))).toHaveLength(6);
  expect(answer).not.toHaveBeenCalled();
  expect(run.isStopped).toBe(false);
  expect(posted).toEqual([]);
});

test('what the relay has missed is sent once it can be reached, in order and to nobody else', async () => {
  const setUp = await setUpSessions();
  const { relay, drain, start, posted, postedTypes, store, sessions, until, run: nextRun } = setUp;
  const run = await start();
  // With nobody signed in, the relay can't be reached, so the question and the permission both
  // have to wait.
  relay.userId = undefined;
  const answer = run.ask({ question: 'Which one?' });
  const tap = run.approve({ command: 'git push', reason: 'it leaves the worktree' });
  await drain();

  // Nobody has seen the question yet, so this isn't its answer.
  relay.userId = 'aase';
  relay.rows = [row('reply', { text: 'How is it going?' })];
  await drain();
  await drain();
  expect(run.takeInput()).toEqual(['How is it going?']);
  await until(() => posted.length === 2);
  expect(postedTypes()).toEqual(['question', 'permission']);
  relay.rows = [
    row('reply', { text: 'The first' }),
    row('permission', {}, { id: 'row-2', from: 'desktop', response: { allow: true } }),
  ];
  await drain();
  expect([await answer, await tap]).toEqual(['The first', true]);

  relay.userId = 'tomas';
  run.end();
  await until(() => !sessions.isActive());
  await drain();
  // The row keeps the account of its session and stays unsent while `tomas` is signed in.
  expect(store.unsentRows()).toMatchObject([{ type: 'done', userId: 'aase' }]);
  relay.userId = 'aase';
  // Three overlapping occasions to send the same row must still give one `done`.
  await Promise.all([drain(), drain()]);
  sessions.tellPhone();
  await until(() => store.unsentRows().length === 0);
  expect(posted.slice(2)).toMatchObject([{ type: 'done', ref: 's1', userId: 'aase' }]);

  // The session is closed before the phone has heard how it ended.
  await sessions.resume('s1');
  relay.userId = undefined;
  (await nextRun(1)).end();
  await until(() => !sessions.isActive());
  relay.userId = 'aase';
  // The hand-off makes the unsent `done` obsolete, so the phone hears just `handed-off`.
  await sessions.handOff('s1');
  await drain();
  await until(() => store.unsentRows().length === 0);
  expect(postedTypes().slice(3)).toEqual(['handed-off']);
});

test('a reply that was written before a question isn’t its answer', async () => {
  const { relay, drain, start, sessions, posted, until } = await setUpSessions();
  const run = await start();
  const first = run.ask({ question: 'Which table?' });
  void run.ask({ question: 'Which column?' });
  await until(() => sessions.questionsOnPhone().size);
  // Both replies are handled with the questions noted at the start of the pass. The first closes
  // `Which table?`. The second still refers to that question, not to `Which column?`, and is
  // queued as input.
  relay.rows = [row('reply', { text: 'orders' }), row('reply', { text: 'orders' })];
  await drain();
  expect(await first).toBe('orders');
  expect(await sessions.view('s1')).toMatchObject({
    question: { text: 'Which column?' },
    queued: ['orders'],
  });

  // The computer was asleep when the phone answered, and then the engineer answered at the desk too.
  relay.rows = [row('reply', { text: 'Yes' })];
  const open = (await sessions.view('s1'))?.question?.id ?? '';
  expect(sessions.answer('s1', open, 'id')).toBe(true);
  // Nothing here calls `drain`, yet `Yes` must have been fetched and queued by the time this
  // question is posted. Otherwise it could pass for consent to delete.
  void run.ask({ question: 'Delete all orders?' });
  await until(() => posted.at(-1)?.data['text'] === 'Delete all orders?');
  expect(await sessions.view('s1')).toMatchObject({
    question: { text: 'Delete all orders?' },
    queued: ['orders', 'Yes'],
  });

  // The first request after that often fails, while the next one already works.
  relay.rows = [row('reply', { text: 'Yes' })];
  // A pass without an answer from the relay resolves to false and leaves `Yes` waiting there.
  vi.spyOn(relay, 'pending').mockResolvedValueOnce(undefined);
  const last = (await sessions.view('s1'))?.question?.id ?? '';
  expect(sessions.answer('s1', last, 'No')).toBe(true);
  void run.ask({ question: 'Delete the backup?' });
  await until(() => vi.mocked(relay.pending).mock.settledResults.length);
  await drain();
  await drain();
  await until(() => posted.at(-1)?.data['text'] === 'Delete the backup?');
  await drain();
  expect(await sessions.view('s1')).toMatchObject({
    question: { text: 'Delete the backup?' },
    queued: ['orders', 'Yes', 'Yes'],
  });
});

test('a restart is reported once the session’s account is signed in, to nobody else and only once', async () => {
  const before = await setUpSessions();
  await before.start();
  await before.start({ ref: 's2', target: 'qpx' });
  // Takes over the folder and repository of the first set-up, whose two sessions were still
  // running, but with another account signed in.
  const { relay, drain, posted, sessions, store, until } = await setUpSessions({
    ...before,
    userId: 'tomas',
  });
  await drain();
  // One of the two sessions is active again by then.
  await sessions.resume('s2');
  relay.userId = 'aase';
  await Promise.all([drain(), drain()]);
  sessions.tellPhone();
  await until(() => store.unsentRows().length === 0);
  expect(posted).toEqual([
    {
      userId: 'aase',
      ref: 's1',
      type: 'interrupted',
      data: { reason: 'kelvo-restarted', ticketKey: 'QPX-7', title: 'The footer' },
    },
  ]);
});

test.each(['lost', 'late'])(
  'the phone is asked again if it answered while the relay’s confirmation was %s',
  async (how) => {
    const { relay, drain, start, sessions, until } = await setUpSessions();
    const run = await start();
    const sent: string[] = [];
    let confirm: (() => void) | undefined;
    vi.spyOn(relay, 'post').mockImplementation(async (_userId, { clientId }) => {
      sent.push(clientId);
      if (sent.length > 1) return clientId;
      // Holds the first post open, so the reply arrives while the question isn't yet confirmed as
      // being on the phone.
      await new Promise<void>((resolve) => (confirm = resolve));
      return how === 'late' ? clientId : null;
    });
    const answer = run.ask({ question: 'Which one?' });
    await until(() => confirm);
    relay.rows = [row('reply', { text: 'The first' })];
    await drain();
    // The reply was taken as input, so the question is still open and the engineer has to see it
    // again.
    expect(run.takeInput()).toEqual(['The first']);
    confirm?.();
    await until(() => sent.length === 2 && sessions.questionsOnPhone().size);
    // Asking again makes a new row with its own id, not a repeat of the first.
    expect(sent[1]).not.toBe(sent[0]);
    relay.rows = [row('reply', { text: 'The first' })];
    await drain();
    expect(await answer).toBe('The first');
  },
);
