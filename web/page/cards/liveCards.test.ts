/*
 * Checks when live cards appear, fail, are retried and replace one another, using a bridge whose
 * answers the tests control. A test passes transcribed parts to checkForTopic, or calls prepare,
 * and then plays a run's events through report or settles its promise through runs. Both are
 * indexed in the order of the requests, so run 0 is the first. Events take effect synchronously,
 * but a failure reaches its card or the problem only after awaited calls, so the tests wait before
 * they look at one.
 */
import { expect, test, vi } from 'vitest';

import type {
  SurfacingEnvelope,
  SurfacingFailure,
  SurfacingStep,
} from '../../../src/agent/surfacing/surfacingEvents.ts';
import { SAMPLE_ACCOUNTS } from '../../../standins/backEnd/accounts.ts';
import type { DesktopBridge } from '../bridge.ts';
import type { Verdict } from '../scribe.ts';
import type { Meeting, Notice, Part } from '../transcripts.ts';
import { createLiveCards } from './liveCards.ts';

/** The cards of a meeting, with a program that answers when the test says so. */
function setUp() {
  // A run whose resolver isn't called never settles, so its events alone decide what becomes of
  // its card.
  const runs: ((reply: object) => void)[] = [];
  // Another attempt reuses the request id of the first, so ids[0] still addresses a card that has
  // been retried.
  const ids: string[] = [];
  // What each run was told about the other cards, as they stood when it started.
  const titles: unknown[] = [];
  const requests: { talk: string; detect: unknown }[] = [];
  // Set while createLiveCards runs, because that subscribes at once. Until then, report has nobody
  // to call.
  let take!: (envelope: SurfacingEnvelope) => void;
  const bridge = {
    liveSurfacing: {
      // The arguments count by position, as surface passes them. `detect` is what was found
      // beforehand, and undefined if the run has to search for a topic itself.
      run: (talk: string, id: string, surfaced: unknown, _isScreen: boolean, detect: unknown) => {
        ids.push(id);
        titles.push(surfaced);
        requests.push({ talk, detect });
        return new Promise((answer) => runs.push(answer));
      },
      onEvent: (listener: typeof take) => (take = listener),
    },
    askKelvo: { onEvent: () => undefined },
    cardStore: { save: () => Promise.resolve({ ok: true }) },
    telemetry: { emitUxEvent: () => undefined },
    provider: { get: () => Promise.resolve({ provider: 'google' }) },
    inferenceMode: { get: () => Promise.resolve({ mode: null, localEnabled: false }) },
  } as unknown as DesktopBridge;
  const cards = createLiveCards({ bridge, account: SAMPLE_ACCOUNTS[0]! });
  const meeting: Meeting = { id: 'm', startedAt: Date.now(), parts: [] };
  // checkForTopic ignores a part unless its meeting is the very object that was begun.
  cards.begin(meeting);
  const report = (run: number, ...steps: SurfacingStep[]): void =>
    steps.forEach((step) => take({ requestId: ids[run]!, event: { timestamp: 0, ...step } }));
  return { cards, meeting, runs, report, titles, requests };
}

// An echo is recognised by the words that were said, not by the title. Questions skip that
// comparison.
test('words that the model repeats get no second card, even if the first one failed; a question and a new turn do', async () => {
  const { cards, meeting, runs } = setUp();
  const hear = (kind: Notice['kind'], text: string, said = text): void => {
    const line = { speaker: 'Priya', text: said, mine: false, atMs: Date.now() };
    const part: Part = { startMs: Date.now(), lines: [line], notice: { kind, text, said } };
    const verdict = { detected: true, topic: text, triggerPhrase: said } as Verdict;
    meeting.parts.push(part);
    cards.checkForTopic(meeting, part, verdict, () => undefined);
  };
  hear('topic', 'Retry delay', 'Sixty seconds?');
  hear('topic', 'Retry delay', 'Sixty seconds?');
  // The title is the same but the words are new, so this makes a second card. With the two
  // questions, five calls make four cards.
  hear('topic', 'Retry delay', 'Then let us drop it.');
  hear('question', 'Could you?');
  hear('question', 'Could you?');
  expect(cards.cards.map(({ title }) => title)).toEqual([
    'Retry delay',
    'Retry delay',
    'Could you?',
    'Could you?',
  ]);

  // No error event comes first, so this failure is known only from the settled promise.
  runs[0]!({ ok: false, error: 'Gone' });
  await vi.waitFor(() => expect(cards.cards[0]?.state).toBe('failed'));
  hear('topic', 'Retry delay', 'Sixty seconds?');
  expect(cards.cards).toHaveLength(4);
  // A new turn does, and nobody can try the failed one again.
  hear('topic', 'Retry delay', 'Or forty.');
  // The new turn has turned the failed card with the same title into an empty one. That still
  // holds its words, so they remain an echo.
  hear('topic', 'Retry delay', 'Sixty seconds?');
  expect(cards.cards).toHaveLength(5);
  expect(cards.cards[0]?.state).toBe('empty');
});

test('if topics are detected separately, the user learns when that fails, until it works again', async () => {
  const { cards, meeting, report } = setUp();
  const line = { speaker: 'Priya', text: 'Hello.', mine: false, atMs: Date.now() };
  const hear = (verdict?: Verdict) =>
    cards.checkForTopic(meeting, { startMs: Date.now(), lines: [line] }, verdict, () => undefined);
  hear();
  report(0, { type: 'error', data: { errorCode: 'AUTH' } }, { type: 'complete' });
  await vi.waitFor(() => expect(cards.problem?.text).toBe('Google rejected your key.'));
  // The run failed before it found a topic, so the failure belongs to the search and there is no
  // card to show it.
  expect(cards.cards).toEqual([]);
  hear();
  // Finding nothing is also an answer, so it ends the problem.
  report(1, { type: 'no_topic' }, { type: 'complete' });
  expect(cards.problem).toBeUndefined();

  hear();
  report(2, { type: 'error', data: { errorCode: 'AUTH' } }, { type: 'complete' });
  await vi.waitFor(() => expect(cards.problem).toBeDefined());
  // The engineer has chosen a provider that finds topics as it transcribes.
  hear({ detected: false } as Verdict);
  // A verdict clears the problem before checkForTopic decides whether the part deserves a card, so
  // even one without a topic does.
  expect(cards.problem).toBeUndefined();
});

test('runs know the other cards, but not what came to nothing', () => {
  const { cards, meeting, report, titles } = setUp();
  const hear = (atMs: number): void => {
    const line = { speaker: 'Priya', text: 'The ledger grows.', mine: false, atMs };
    const part = { startMs: Date.now(), lines: [line] };
    meeting.parts.push(part);
    cards.checkForTopic(meeting, part, undefined, () => undefined);
  };
  hear(1);
  report(0, { type: 'topic_detected', data: { topic: 'Growth' } }, { type: 'complete' });
  cards.close(cards.cards[0]!.id);
  // Closing moves the card to the closed ones, which still count here, so a transcription doesn't
  // report its topic as new.
  expect(cards.knownTopics).toEqual(['Growth']);

  hear(2);
  const directedQuestion = 'What do you think?';
  const card = { type: 'context' as const, title: 'Sharding', sections: [{ items: ['x'] }] };
  report(1, { type: 'topic_detected', data: { topic: 'Ledger', directedQuestion } });
  report(1, { type: 'complete', data: { card } });

  hear(3);
  const finished = { cardId: cards.cards[0]!.id, title: 'Sharding' };
  // Growth is missing because it came to nothing. The finished card goes by the title of its
  // content, although the page shows the question as its title.
  expect(titles.at(-1)).toEqual([finished]);
  const better = { ...card, title: 'Ledger', supersedes: finished.cardId };
  report(2, { type: 'topic_detected', data: { topic: 'Ledger' } });
  report(2, { type: 'complete', data: { card: better } });

  hear(4);
  // The new card was the last in the list, so its own entry is dropped and it takes index 0. The
  // replaced one has lost its content and isn't mentioned again.
  expect(titles.at(-1)).toEqual([{ cardId: cards.cards[0]!.id, title: 'Ledger' }]);
});

test('a topic whose card failed gets no second one, and another attempt is about the same words', async () => {
  const { cards, meeting, report, titles, requests } = setUp();
  const hear = (text: string, atMs: number): void => {
    const part = { startMs: Date.now(), lines: [{ speaker: 'Priya', text, mine: false, atMs }] };
    meeting.parts.push(part);
    cards.checkForTopic(meeting, part, undefined, () => undefined);
  };
  hear('Kafka or RabbitMQ?', 1);
  const data = { topic: 'Message broker', triggerPhrase: 'Kafka or RabbitMQ?' };
  const failure = { type: 'error', data: { errorCode: 'NETWORK' } } as const;
  // The topic has to come before the error. Otherwise there would be no card that could fail.
  report(0, { type: 'topic_detected', data }, failure, { type: 'complete' });
  await vi.waitFor(() => expect(cards.cards[0]?.state).toBe('failed'));

  hear('The ledger grows.', 2);
  // A card without content is known by its topic alone and has no cardId.
  expect(titles.at(-1)).toEqual([{ title: data.topic }]);
  cards.tryAgain(cards.cards[0]!.id);
  // The talk was read once, before the ledger was mentioned, and each attempt reuses it. The topic
  // is passed along this time, whereas the first attempt had to find it.
  expect(requests.at(-1)).toEqual({ talk: requests[0]!.talk, detect: data });
});

test('a card that a temporary problem prevented is requested again, but not after a rejected key or for more money', async () => {
  // Date stays real, so the card seems only moments old and gets the minimum wait of 10 seconds,
  // which the 15 seconds below exceed.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  try {
    const { cards, meeting, report, requests } = setUp();
    const line = { speaker: 'Priya', text: 'Kafka?', mine: false, atMs: Date.now() };
    const part = { startMs: Date.now(), lines: [line] };
    meeting.parts.push(part);
    cards.checkForTopic(meeting, part, undefined, () => undefined);
    const data = { topic: 'Message broker', triggerPhrase: 'Kafka?' };
    report(0, { type: 'topic_detected', data });
    const failWith = async (data: SurfacingFailure) => {
      report(0, { type: 'error', data }, { type: 'complete' });
      await vi.waitFor(() => expect(cards.cards[0]?.state).toBe('failed'));
      vi.advanceTimersByTime(15_000);
    };
    await failWith({ errorCode: 'NETWORK' });
    expect(requests).toHaveLength(2);
    expect(cards.cards).toMatchObject([{ state: 'gathering' }]);
    await failWith({ errorCode: 'AUTH' });
    expect(requests).toHaveLength(2);
    // The engineer's own attempt makes the third request. The failure after it has a cost, so no
    // fourth follows.
    cards.tryAgain(cards.cards[0]!.id);
    await failWith({ errorCode: 'NETWORK', hasCost: true });
    expect(requests).toHaveLength(3);
  } finally {
    vi.useRealTimers();
  }
});

test('the card made from the invitation is also requested again, until the meeting is over', async () => {
  // Date is faked too, because the wait depends on the time since the meeting started.
  vi.useFakeTimers();
  try {
    const { cards, meeting, report, requests } = setUp();
    cards.prepare(meeting);
    const requestsAfterFailure = async () => {
      report(0, { type: 'error', data: { errorCode: 'NETWORK' } }, { type: 'complete' });
      // The retry is scheduled only after an awaited call. Advancing synchronously would pass
      // before its timer exists.
      await vi.advanceTimersByTimeAsync(20_000);
      return requests.length;
    };
    // The first failure comes at 0 seconds and waits the minimum of 10. The second comes at 20
    // seconds and waits another 20, so its retry is due just as the clock reaches 40.
    expect(await requestsAfterFailure()).toBe(2);
    expect(await requestsAfterFailure()).toBe(3);
    meeting.endedAt = Date.now();
    expect(await requestsAfterFailure()).toBe(3);
    // The card from the invitation joins the list only when it is finished, so its failures don't
    // show.
    expect(cards.cards).toEqual([]);
  } finally {
    vi.useRealTimers();
  }
});

test('text that arrives during the search for a topic is checked once that search ends', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  try {
    const { cards, meeting, runs, report, titles } = setUp();
    const noticed = vi.fn();
    for (const text of ['Hello.', 'Is the ledger sharded?', 'No.', 'Right.', 'Bye.']) {
      // The position of the part serves as its time, so a card's atMs tells which part it was
      // traced to.
      const atMs = meeting.parts.length;
      const part = { startMs: Date.now(), lines: [{ speaker: 'Priya', text, mine: false, atMs }] };
      meeting.parts.push(part);
      cards.checkForTopic(meeting, part, undefined, noticed);
    }
    // Only the first search has started. The other four parts wait in the queue.
    expect(titles).toEqual([[]]);
    report(0, { type: 'detecting_topic' });
    expect(titles).toHaveLength(1);
    const data = { topic: 'Sharding', triggerPhrase: 'the ledger sharded?' };
    report(0, { type: 'topic_detected', data }, { type: 'surfacing' });
    // The card is added before the search ends, so the second run already knows it. The surfacing
    // event starts no third run, because the first is no longer at the head of the queue.
    expect(titles.slice(1)).toEqual([[{ title: 'Sharding' }]]);
    // It was found in other words than those for which the run was started.
    expect(cards.cards).toMatchObject([{ atMs: 1 }]);
    expect(noticed).toHaveBeenCalledWith(meeting.parts[1], expect.anything());

    // Neither a run that fails nor one that hangs blocks the next search.
    runs[1]!({ ok: false, error: 'Gone' });
    await vi.waitFor(() => expect(titles).toHaveLength(3));
    // Runs 2 and 3 each pass the limit of 20 seconds, which starts runs 3 and 4. The second
    // timeout in a row is the first to set the problem.
    vi.runAllTimers();
    expect(titles).toHaveLength(5);
    await vi.waitFor(() => expect(cards.problem?.text).toBe('Google didn’t answer in time.'));
    // Run 2 has lost its place in the queue, but its late answer still counts as a sign that
    // searches work.
    report(2, { type: 'no_topic' });
    expect(cards.problem).toBeUndefined();
  } finally {
    vi.useRealTimers();
  }
});
