/*
 * Runs the phone's question consumer from end to end against the test phone, with the answer run
 * itself replaced by a mock. Each test gets a new phone and a new consumer, queues questions with
 * `phone.ask`, calls `drainOnce` and then compares the drain's counts, the rows at the relay, the
 * history and the telemetry events. The number of calls to the shared mock stands for the number
 * of paid runs, so it is reset before each test. State that must survive between drains, such as
 * an unsent answer, lives in the consumer, which is why several tests drain the same one
 * repeatedly.
 */
import { afterEach, beforeEach, expect, type MockInstance, test, vi } from 'vitest';

import type { AnswerMobileQuestion, MobileAnswerResult } from '../answerPort.ts';
import { mira, noReply, openTestPhone, type TestPhone, tomas, webPage } from '../testPhone.ts';
import { registerMobileQaIpc, registerMobileQuestionConsumer } from './channels.ts';
import { createQuestionConsumer, type QuestionConsumer } from './questionConsumer.ts';

let phone: TestPhone;
let consumer: QuestionConsumer;
const runAnswer = vi.fn<AnswerMobileQuestion>();

/**
 * The markdown has one heading and one list item, so the stored card gets exactly one section.
 * `answeredAt` is a day before the brief date that the first test expects in the history, which
 * shows that cards are grouped by the question's date. The empty trace is left out of the reply to
 * the relay.
 */
const answerOf = (text: string): MobileAnswerResult => ({
  ok: true,
  answer: {
    spokenAnswer: text,
    answerMarkdown: `# Found\n- ${text}`,
    freshnessNote: 'just now',
    answeredAt: '2027-01-11T10:00:00.000Z',
  },
  trace: [],
});

/**
 * Every call makes a consumer with an empty memory of earlier runs. The heartbeat is 20 ms instead
 * of the default 5 seconds, so that a cancelled question is noticed while `vi.waitFor` is still
 * trying.
 */
const start = () => createQuestionConsumer({ ...phone, runAnswer, heartbeatMs: 20 });
let logged: MockInstance;
afterEach(() => vi.restoreAllMocks());

beforeEach(async () => {
  phone = await openTestPhone();
  registerMobileQaIpc(phone.router, phone);
  consumer = start();
  // The reset has to come before the default implementation is set, because it would remove that
  // too.
  runAnswer.mockReset();
  runAnswer.mockImplementation(async ({ question }, { userId }) =>
    answerOf(`${question} ${userId}`),
  );
  logged = vi.spyOn(console, 'log').mockReturnValue();
  await phone.signIn(mira);
});

test('a question is claimed, followed, answered and stored', async () => {
  const first = phone.ask(mira, 'duplicates');
  const second = phone.ask(mira, 'worker');
  // An item of another kind counts as fetched, but it is neither claimed nor answered and stays
  // queued.
  const settled = phone.web.backEnd.phone.mailbox.put(mira.id, 'qa-exchange', { id: 'x' });
  phone.ask(mira, 'blank', { question: '  ' });
  const seen: (string | undefined)[] = [];
  runAnswer.mockImplementationOnce(async (question, user, hooks) => {
    expect(question).toMatchObject({ id: 'duplicates', question: 'duplicates?' });
    seen.push(first.state, first.trigger);
    hooks.onToolStart('mcp__kelvo__record_context_note');
    hooks.onToolStart('mcp__kelvo__search_jira');
    hooks.onToolStart('mcp__kelvo__read_the_secret_plans');
    // The run doesn't wait for its status posts, so the test has to poll until the note has
    // arrived.
    await vi.waitFor(() => expect(first.statusNote).toBe('checking Jira'));
    // Permission notes bypass the throttle, so they get through although a tool note was posted
    // just before.
    hooks.onPermission?.(true);
    await vi.waitFor(() => expect(first.statusNote).toMatch(/^waiting for your permission/));
    hooks.onPermission?.(false);
    await vi.waitFor(() => expect(first.statusNote).toBe('checking your business tool'));
    // If it is called in the meantime, the phone sees that the question was received, and one more
    // drain follows.
    expect(await consumer.drainOnce('ipc')).toMatchObject({ errorCode: 'IN_FLIGHT' });
    // The call above returns only after its acknowledgement was posted, so the note is already
    // there. The question being answered gets no such note.
    seen.push(second.statusNote);
    return answerOf('57');
  });

  // Four items are fetched: two questions, the stored exchange and the blank question. Just the
  // two real questions are claimed.
  expect(await consumer.drainOnce('doorbell')).toEqual({
    ok: true,
    fetched: 4,
    claimed: 2,
    answered: 2,
    failed: 0,
  });
  // The first two values were read inside the run, so they show that the claim reached the relay
  // before the run began.
  expect(seen).toEqual(['running', 'doorbell', 'after your last question']);
  expect(first).toMatchObject({ state: 'settled', answer: { spokenAnswer: '57' } });
  expect(first.trace).toBeUndefined();
  expect(second.state).toBe('settled');
  expect(settled.state).toBe('queued');
  const { groups } = await phone.history(mira);
  expect(groups.map(({ briefDate }) => briefDate)).toEqual(['2027-01-12']);
  expect(groups[0]?.cards.map(({ card }) => card)).toMatchObject([
    {
      id: 'duplicates',
      type: 'context',
      requestedQuery: 'duplicates?',
      source: 'mobile',
      sections: [{ heading: 'Found', items: ['57'] }],
    },
    { id: 'worker' },
  ]);
  // The call during the drain emits no event of its own. The second event comes from the drain
  // that follows it, takes over its trigger, and still finds the exchange and the blank question.
  await vi.waitFor(() => expect(phone.events).toHaveLength(2));
  expect(phone.events).toMatchObject([
    { kind: 'mobile_question_drain', trigger: 'doorbell', answered: 2 },
    { trigger: 'ipc', answered: 0, fetched: 2 },
  ]);
});

test('an answer that the relay did not accept is sent again, but paid for only once', async () => {
  const row = phone.ask(mira, 'duplicates');
  // Each drain uses up one of these. At the fourth, the list is empty, `shift` returns undefined,
  // and the request goes through normally.
  const refusals = [() => new Response('', { status: 500 }), webPage, noReply];
  phone.interfere = (route) => (route === 'dispatch/respond' ? refusals.shift()?.() : undefined);
  for (let drain = 0; drain < 3; drain++) {
    expect(await consumer.drainOnce()).toMatchObject({ answered: 0, failed: 1 });
    // A card is stored only after the relay has confirmed the answer or has stopped listing the
    // question, and neither is the case yet.
    expect((await phone.history(mira)).groups).toEqual([]);
  }
  expect(await consumer.drainOnce()).toMatchObject({ answered: 1, failed: 0 });
  expect(row.answer).toMatchObject({ spokenAnswer: 'duplicates? mira-solberg' });
  expect(runAnswer).toHaveBeenCalledTimes(1);

  // If the relay hands out the question again, it gets the same answer.
  row.state = 'queued';
  expect(await consumer.drainOnce()).toMatchObject({ answered: 1 });
  expect(runAnswer).toHaveBeenCalledTimes(1);
  // The exchange has the same id as the stored card, so sending it again adds no second one.
  expect((await phone.history(mira)).groups[0]?.cards).toHaveLength(1);
});

test('an answer that the relay accepted is stored, even if its reply was lost', async () => {
  const row = phone.ask(mira, 'duplicates');
  phone.interfere = (route) => {
    if (route !== 'dispatch/respond') return undefined;
    // The row leaves the pending list although the consumer sees a failed request. The second
    // drain notices that the question is gone and stores the remembered answer.
    row.state = 'settled';
    return noReply();
  };
  await consumer.drainOnce();
  await consumer.drainOnce();
  expect((await phone.history(mira)).groups[0]?.cards).toHaveLength(1);
});

test('an answer that found no space is stored once there is some', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const { db } = await phone.manager.forUser(mira.id);
  // A temporary trigger exists only on its own connection, so this works because the consumer
  // writes through the same one.
  db.exec(`CREATE TEMP TRIGGER full BEFORE INSERT ON surfacing_cards
           BEGIN SELECT raise(ABORT, 'database or disk is full'); END`);
  phone.ask(mira, 'duplicates');
  // The phone has its answer, so this counts as answered even though storing the card failed.
  // Later drains try again to store it, without a new run.
  expect(await consumer.drainOnce()).toMatchObject({ answered: 1 });
  await consumer.drainOnce();
  expect((await phone.history(mira)).groups).toEqual([]);
  db.exec('DROP TRIGGER full');
  await consumer.drainOnce();
  expect((await phone.history(mira)).groups[0]?.cards).toHaveLength(1);
  expect(runAnswer).toHaveBeenCalledTimes(1);
});

test('a failed question is retried within seconds, without another request', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  try {
    const row = phone.ask(mira, 'duplicates');
    phone.interfere = (route) =>
      route === 'dispatch/respond' ? new Response('', { status: 500 }) : undefined;
    await consumer.drainOnce();
    phone.interfere = () => undefined;
    // The first retry is due after 2 seconds, so 5 seconds are enough. Its success sets the delay
    // back to 2 seconds for the next question.
    vi.advanceTimersByTime(5000);
    await vi.waitFor(() => expect(row.state).toBe('settled'));

    // Somebody who waits for an answer that can't be given should learn that before they put the phone
    // away.
    runAnswer.mockResolvedValue({ ok: false, errorCode: 'NO_KEY' });
    const hopeless = phone.ask(mira, 'worker');
    phone.events.length = 0;
    await consumer.drainOnce();
    // The delay doubles after each failure: the runs after 2 and 4 seconds are the second and
    // third, and the drain 8 seconds later sends the apology. The next retry is scheduled before
    // the drain emits its event, so waiting for the event makes sure that there is a timer to
    // advance.
    for (const [runs, seconds] of [2, 4, 8].entries()) {
      await vi.waitFor(() => expect(phone.events).toHaveLength(runs + 1));
      vi.advanceTimersByTime(seconds * 1000);
    }
    await vi.waitFor(() => expect(hopeless.state).toBe('settled'));
    expect(hopeless.answer).toMatchObject({ freshnessNote: 'answer failed on your desktop' });
  } finally {
    vi.useRealTimers();
  }
});

test('after three failed runs the phone gets an apology, and other questions their answers', async () => {
  runAnswer.mockImplementation(async ({ id }) => {
    if (id === 'throws') throw new Error('down');
    return id === 'fails' ? { ok: false, errorCode: 'TIMEOUT' } : answerOf(id);
  });
  const rows = ['fails', 'throws', 'works'].map((id) => phone.ask(mira, id));
  expect(await consumer.drainOnce()).toMatchObject({ claimed: 3, answered: 1, failed: 2 });
  await consumer.drainOnce();
  await consumer.drainOnce();
  expect(rows.map(({ state }) => state)).toEqual(['running', 'running', 'settled']);
  // Both apologies are sent without a claim, and they count as failed.
  expect(await consumer.drainOnce()).toMatchObject({ claimed: 0, answered: 0, failed: 2 });
  // Three runs each for the two hopeless questions and one for the third make seven. The apologies
  // cost no run and aren't stored in the history.
  expect(runAnswer).toHaveBeenCalledTimes(7);
  expect(rows[0]?.answer).toMatchObject({ freshnessNote: 'answer failed on your desktop' });
  expect((await phone.history(mira)).groups[0]?.cards).toHaveLength(1);
});

test('a phone that has stopped waiting gets no new run, and a current run can notice it', async () => {
  phone.ask(mira, 'given up').isCancelled = true;
  // The reply to the claim says that the phone has given up. That ends the question without
  // counting it as claimed or failed.
  expect(await consumer.drainOnce()).toMatchObject({ fetched: 1, claimed: 0, failed: 0 });
  expect(runAnswer).not.toHaveBeenCalled();

  const row = phone.ask(mira, 'given up later');
  runAnswer.mockImplementationOnce(async (_question, _user, { isCancelled }) => {
    expect(isCancelled()).toBe(false);
    row.isCancelled = true;
    await vi.waitFor(() => expect(isCancelled()).toBe(true));
    return answerOf('late');
  });
  // Cancelling is a signal that the run may act on. If it returns an answer anyway, the answer is
  // still sent.
  expect(await consumer.drainOnce()).toMatchObject({ answered: 1 });
  expect(row.answer).toMatchObject({ spokenAnswer: 'late' });
});

test.each([
  ['refuses', () => new Response('', { status: 403 }), 'HTTP_403'],
  ['hangs', noReply, 'NETWORK'],
  ['is a web page', webPage, 'NETWORK'],
  ['answers no JSON', () => new Response('ok'), 'NETWORK'],
])('starts no run while the relay %s', async (_what, reply, errorCode) => {
  phone.ask(mira, 'duplicates');
  phone.interfere = (route) => (route === 'dispatch' ? reply() : undefined);
  expect(await consumer.drainOnce()).toMatchObject({ ok: false, errorCode });
  expect(phone.events).toMatchObject([{ ok: false, errorCode }]);
  // The claim is tested with the 403 and the web page; the other two cases end here.
  if (errorCode === 'NETWORK' && reply !== webPage) return;
  phone.interfere = (route) => (route === 'dispatch/status' ? reply() : undefined);
  expect(await consumer.drainOnce()).toMatchObject({ claimed: 0, failed: 1 });
  expect(runAnswer).not.toHaveBeenCalled();
});

test('an answer never reaches another account, however late it is', async () => {
  const hers = phone.ask(mira, 'duplicates');
  phone.ask(mira, 'worker');
  const his = phone.ask(tomas, 'duplicates');
  runAnswer.mockImplementationOnce(async (_question, _user, { isCancelled }) => {
    expect(isCancelled()).toBe(false);
    phone.account.setToken('renewed, but not checked yet');
    expect(isCancelled()).toBe(false);
    await phone.signIn(tomas);
    expect(isCancelled()).toBe(true);
    return answerOf('for Mira');
  });
  // Of her questions, the current one is answered but not sent, and the next isn't started.
  expect(await consumer.drainOnce()).toMatchObject({ claimed: 1, answered: 0, failed: 1 });
  // Both accounts have a question with the same id. Answers are remembered by user and question
  // together, so this one gets a run of its own.
  expect(await consumer.drainOnce()).toMatchObject({ claimed: 1, answered: 1 });
  expect(his.answer).toMatchObject({ spokenAnswer: 'duplicates? tomas-okoro' });
  expect(hers.answer).toBeUndefined();
  expect((await phone.history(mira)).groups).toEqual([]);

  // The page works for her while the sign-in is still his.
  phone.account.userNamed(mira.id);
  phone.ask(tomas, 'worker');
  expect(await consumer.drainOnce()).toMatchObject({ errorCode: 'NO_USER' });
  expect(logged.mock.calls).toEqual([[expect.stringContaining('Phone questions are on hold')]]);

  await phone.signIn(mira);
  // Her first answer was remembered and is sent without a new claim. Only her second question is
  // claimed and run, which makes three runs with his.
  expect(await consumer.drainOnce()).toMatchObject({ claimed: 1, answered: 2 });
  expect(hers.answer).toMatchObject({ spokenAnswer: 'for Mira' });
  expect(runAnswer).toHaveBeenCalledTimes(3);
  phone.account.setToken(undefined);
  expect(await consumer.drainOnce()).toMatchObject({ errorCode: 'NO_TOKEN' });
});

test('the next account doesn’t wait for the previous one’s long answer, which is delivered when that user returns', async () => {
  const hers = phone.ask(mira, 'endless');
  let finish = (_result: MobileAnswerResult): void => undefined;
  runAnswer.mockImplementationOnce(() => new Promise((resolve) => (finish = resolve)));
  void consumer.drainOnce('launch');
  await vi.waitFor(() => expect(runAnswer).toHaveBeenCalled());
  await phone.signIn(tomas);
  const his = phone.ask(tomas, 'duplicates');
  void consumer.drainOnce('token');
  await vi.waitFor(() => expect(his.state).toBe('settled'));
  // The drain that was still busy belonged to the other account, so his question wasn't announced
  // as queued.
  expect(his.statusNote).toBe('');

  await phone.signIn(mira);
  const reads = () =>
    phone.web.backEnd.requests.filter((line) => line.startsWith('GET /api/mobile'));
  const before = reads().length;
  const answered = consumer.drainOnce('token');
  // The run may finish only once this drain has requested the list. Otherwise the old run could
  // settle the question first, and the drain would find nothing to answer.
  await vi.waitFor(() => expect(reads().length).toBeGreaterThan(before));
  finish(answerOf('at last'));
  expect(await answered).toMatchObject({ answered: 1 });
  expect(hers.answer).toMatchObject({ spokenAnswer: 'at last' });
  expect(runAnswer).toHaveBeenCalledTimes(2);
});

test('a question whose answer was interrupted by the end of the program is claimed again', async () => {
  const row = phone.ask(mira, 'duplicates');
  runAnswer.mockImplementationOnce(() => new Promise(() => undefined));
  void consumer.drainOnce('launch');
  await vi.waitFor(() => expect(runAnswer).toHaveBeenCalled());
  expect(row.state).toBe('running');
  // A new consumer stands for the restarted program: it knows nothing of the old run, but the
  // relay still lists the running question.
  consumer = start();
  expect(await consumer.drainOnce('launch')).toMatchObject({ claimed: 1, answered: 1 });
  expect(row.answer).toMatchObject({ spokenAnswer: 'duplicates? mira-solberg' });
});

test('questions are found at sign-in, and by the poll if a ring was lost', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  try {
    const { stop } = registerMobileQuestionConsumer(phone.router, { ...phone, runAnswer });
    await vi.waitFor(() => expect(phone.events).toMatchObject([{ trigger: 'launch' }]));
    const hers = phone.ask(mira, 'unheard');
    vi.advanceTimersByTime(300_000);
    await vi.waitFor(() => expect(hers).toMatchObject({ state: 'settled', trigger: 'poll' }));
    const his = phone.ask(tomas, 'waiting');
    await phone.signIn(tomas);
    await vi.waitFor(() => expect(his).toMatchObject({ state: 'settled', trigger: 'token' }));
    // The answer arrives before its drain has finished.
    await vi.waitFor(() => expect(phone.events.at(-1)).toMatchObject({ trigger: 'token' }));
    stop();
    phone.ask(tomas, 'after the end');
    vi.advanceTimersByTime(300_000);
    // One answer here shows that the poll didn't take the question after `stop`, while a direct
    // request still works.
    expect(await phone.router.request('mobile-question:drain-now')).toMatchObject({ answered: 1 });
  } finally {
    vi.useRealTimers();
  }
});
