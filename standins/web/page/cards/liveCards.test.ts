/*
 * Feeds notices to the live cards by hand and checks which of them lead to a new card. The bridge
 * is a stub whose runs stay open until the test answers them through `runs`, so the cards keep
 * gathering while repeats come in.
 */
import { expect, test, vi } from 'vitest';

import { SAMPLE_ACCOUNTS } from '../../accounts.ts';
import type { DesktopBridge } from '../bridge.ts';
import type { Verdict } from '../scribe.ts';
import type { Notice, Part } from '../transcripts.ts';
import { createLiveCards } from './liveCards.ts';

test('words that the model repeats get no second card; a question, a new turn and a failed card do', async () => {
  const runs: ((reply: object) => void)[] = [];
  const bridge = {
    liveSurfacing: {
      run: () => new Promise((answer) => runs.push(answer)),
      onEvent: () => undefined,
    },
    askKelvo: { onEvent: () => undefined },
    provider: { get: () => Promise.resolve({ provider: 'google' }) },
  } as unknown as DesktopBridge;
  const cards = createLiveCards({ bridge, account: SAMPLE_ACCOUNTS[0]! });
  const meeting = { id: 'm', startedAt: Date.now(), parts: [] };
  cards.begin(meeting);
  // `said` stands for the words spoken and `text` for the title. For a question they are the same
  // unless told otherwise.
  const hear = (kind: Notice['kind'], text: string, said = text): void => {
    const line = { speaker: 'Priya', text: said, mine: false, atMs: Date.now() };
    const part: Part = { startMs: Date.now(), lines: [line], notice: { kind, text, said } };
    cards.hear(meeting, part, { detected: true } as Verdict, () => undefined);
  };
  hear('topic', 'Retry delay', 'Sixty seconds?');
  hear('topic', 'Retry delay', 'Sixty seconds?');
  hear('topic', 'Retry delay', 'Then let us drop it.');
  hear('question', 'Could you?');
  hear('question', 'Could you?');
  // Five notices make four cards: the second has both the title and the words of the first, while
  // the third shares just the title.
  expect(cards.cards.map(({ title }) => title)).toEqual([
    'Retry delay',
    'Retry delay',
    'Could you?',
    'Could you?',
  ]);

  runs[0]!({ ok: false, error: 'Gone' });
  // The failure reaches the card through promises, so its state is polled for.
  await vi.waitFor(() => expect(cards.cards[0]?.state).toBe('failed'));
  hear('topic', 'Retry delay', 'Sixty seconds?');
  expect(cards.cards).toHaveLength(5);
});
