/*
 * Checks how the parts of a transcript become the rows that are read: which lines are joined,
 * whose name is shown, which words are held back and which are marked. Most tests build their
 * input with `line` and `parts`, and compare the plain strings that `shown` makes of the rows. The
 * second argument of `turnsOf` says that more words are to come after the last part.
 */
import { expect, test } from 'vitest';

import type { Line, Part } from './transcripts.ts';
import { type ShownPart, turnsOf } from './transcriptTurns.ts';

const line = (speaker: string, text: string, more: Partial<Line> = {}): Line => ({
  speaker,
  text,
  mine: false,
  atMs: 0,
  ...more,
});
/**
 * Each part starts at its index, so parts are 1 ms apart and in order.
 */
const parts = (...lines: Line[][]): Part[] =>
  lines.map((each, index) => ({ startMs: index, lines: each }));

/** Returns each turn as "Name: text", without the name if it is already shown above. */
const shown = (of: readonly ShownPart[], goesOn = false): string[] =>
  turnsOf(of, goesOn).map((row) =>
    'text' in row
      ? `${row.isContinued ? '' : `${row.mine ? 'You' : row.speaker}: `}${row.text}`
      : `(${row.isLate ? 'late' : 'writing'})`,
  );

test.each([
  ['We raise the retry', 'delay to sixty seconds.', 'We raise the retry delay to sixty seconds.'],
  [
    'We raise the retry...',
    '…delay to sixty seconds.',
    'We raise the retry delay to sixty seconds.',
  ],
  ['Ask', 'Callum about it.', 'Ask Callum about it.'],
])('joins a sentence that is split over two parts: %s | %s', (before, after, whole) => {
  expect(shown(parts([line('Henrik', before)], [line('Henrik', after)]))).toEqual([
    `Henrik: ${whole}`,
  ]);
});

// "and then" gets its own row because "Good." is complete, but needs no second name. After an
// empty part, or one that is still being written, the name is shown again although Callum spoke
// last.
test('whole sentences, other people and silences keep their own turns', () => {
  expect(
    shown([
      ...parts(
        [line('Henrik', 'Good.'), line('Henrik', 'and then')],
        [line('Callum', 'what?')],
        [line('Callum', 'He said “go.”')],
        [line('Callum', 'We go.')],
        [],
        [line('Callum', 'later.')],
      ),
      { startMs: 9, isLate: false },
      { startMs: 10, lines: [line('Callum', 'at last')] },
    ]),
  ).toEqual([
    'Henrik: Good.',
    'and then',
    'Callum: what?',
    'He said “go.”',
    'We go.',
    'Callum: later.',
    '(writing)',
    'Callum: at last',
  ]);
});

test('an incomplete sentence waits for its end, as long as that is on its way', () => {
  const fine = line('Henrik', 'Fine.');
  const begun = line('Callum', 'A longer delay', { atMs: 7 });
  const [part] = parts([fine, begun]) as [Part];
  const written = ['Henrik: Fine.', 'Callum: A longer delay'];
  expect(shown([part], true)).toEqual(['Henrik: Fine.', '(writing)']);
  // The waiting row starts with the held-back sentence, at 7, and not with its part, at 0.
  expect(turnsOf([part], true).at(-1)).toEqual({ fromMs: 7, isLate: false });
  // A next part that is still being written holds the sentence back just as the second argument
  // does.
  expect(turnsOf([part, { startMs: 9, isLate: false }])).toEqual(turnsOf([part], true));
  expect(shown([part])).toEqual(written);
  // Once the next part is late, the incomplete sentence is shown after all, followed by the row
  // for the late part.
  expect(shown([part, { startMs: 9, isLate: true }], true)).toEqual([...written, '(late)']);
  // Whole sentences don't have to wait half a minute.
  for (const text of ['We go.', 'No. A longer delay', 'No. A longer…']) {
    // One complete sentence is enough for the whole text to be shown, including the unfinished
    // words after it.
    expect(shown(parts([line('Callum', text)]), true)).toEqual([`Callum: ${text}`]);
  }
});

test.each([
  ['Hindi', 'हम समय बढ़ाएँगे। फिर', 'देखेंगे।', 'हम समय बढ़ाएँगे। फिर देखेंगे।'],
  ['Arabic', 'هل سنزيد المهلة؟ ثم', 'نرى.', 'هل سنزيد المهلة؟ ثم نرى.'],
  ['Armenian', 'Մենք կգնանք։ Հետո', 'կտեսնենք։', 'Մենք կգնանք։ Հետո կտեսնենք։'],
  ['Japanese', '「行こう。」次は', 'テストを書く。', '「行こう。」次はテストを書く。'],
  ['Burmese', 'သွားမယ်။ ပြီးတော့', 'ကြည့်မယ်။', 'သွားမယ်။ ပြီးတော့ကြည့်မယ်။'],
])('sentences in %s are shown as soon as they are complete', (_script, before, after, whole) => {
  // Each text has a complete sentence before its unfinished one, so nothing is held back if the
  // script's own full stop or question mark is recognised.
  expect(shown(parts([line('Ana', before)]), true)).toEqual([`Ana: ${before}`]);
  // The halves are joined with a space in Hindi, Arabic and Armenian, but without one in Japanese
  // and Burmese.
  expect(shown(parts([line('Ana', before)], [line('Ana', after)]), true)).toEqual([
    `Ana: ${whole}`,
  ]);
});

test('of a text without any full stop, at most the latest part waits', () => {
  const thai = ['เราจะเพิ่มเวลารอ', 'เป็นหกสิบวินาที', 'แล้วดูผล'].map((text) => [line('Ana', text)]);
  expect(shown(parts(...thai.slice(0, 1)), true)).toEqual(['(writing)']);
  // Although more is to come, all three parts are shown: a speaker who is never given a full stop
  // must not stay hidden.
  expect(shown(parts(...thai), true)).toEqual(['Ana: เราจะเพิ่มเวลารอเป็นหกสิบวินาทีแล้วดูผล']);
});

test('the label of an unnamed voice counts only within its part', () => {
  const said = parts(
    [line('A', 'We raise it.'), line('B', 'No.'), line('B', 'So we'), line('Ana', 'Why')],
    [line('Ana', 'not?'), line('A', 'It is')],
    [line('A', 'no, we keep it.')],
  );
  // Unnamed voices have an empty name, yet a change from one to the other still starts a new turn.
  // "Why" and "not?" are joined across parts because Ana is named, while "It is" stays apart from
  // the next part's words under the same label.
  const expected = [': We raise it.', ': No.', 'So we', 'Ana: Why not?', ': It is'];
  expect(shown(said)).toEqual([...expected, ': no, we keep it.']);
  // Nobody can complete its sentence.
  expect(shown(said.slice(0, 2), true)).toEqual(expected);
});

test('words that Kelvo noticed are marked, even if their sentence started in the previous part', () => {
  const noticed = (of: readonly Part[]) =>
    turnsOf(of).flatMap((row) =>
      'noticed' in row && row.noticed ? [`${row.noticed} ${row.text}`] : [],
    );
  // The quoted words decide, whatever their case: the other line contains "outages", like the
  // topic's text, but isn't marked.
  const topic = { kind: 'topic', text: 'Outages', said: 'a longer delay' } as const;
  const lines = [line('Callum', 'A longer delay, then.'), line('Henrik', 'Two outages, so far.')];
  expect(noticed([{ startMs: 0, lines, notice: topic }])).toEqual(['topic A longer delay, then.']);

  const notice = { kind: 'question', text: 'Could the idempotency key go in?' } as const;
  // The notice belongs to the second part, but the marked turn begins in the first. Mira's answer
  // shares several words with the question and must stay unmarked.
  expect(
    noticed([
      { startMs: 0, lines: [line('Callum', 'Fine.'), line('Henrik', 'Mira, could the')] },
      {
        startMs: 1,
        lines: [
          line('Henrik', 'idempotency key go in too?'),
          line('Mira', 'The idempotency key could, yes.', { mine: true }),
          line('Callum', 'Good.'),
        ],
        notice,
      },
    ]),
  ).toEqual(['question Mira, could the idempotency key go in too?']);
});
