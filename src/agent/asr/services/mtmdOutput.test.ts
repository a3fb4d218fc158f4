/*
 * Feeds raw model answers to the parser and compares the lines it returns, each written as
 * "speaker: text". An offset is added only if the time differs from the window's start.
 */
import { expect, test } from 'vitest';

import { parseMtmdOutput } from './mtmdOutput.ts';

const START = 1_000_000;
/**
 * "Li" comes first and is also found inside "Alice", so matching by letters instead of whole words
 * would pick the wrong name.
 */
const roster = ['Li', 'Dora Quill', 'Alice Vance', 'Zoë Park'];

// 1m4s5ms is 60_000 + 4_000 + 5 = 64_005. The timestamped turn without speech is dropped, and
// "Dora:" stays in the text because timed turns aren't searched for labels.
test.each([
  ['nothing', ' \n ', []],
  ['nothing but thinking', '<|channel>thought I should listen', []],
  ['thinking with an end marker', 'thinking: a: b<channel|>Dora: Hi.', ['Dora Quill: Hi.']],
  ['thinking without an end marker', 'Thought about it. Speaker 1: Hi.', ['Speaker 1: Hi.']],
  ['a thought in the middle', 'I thought so.', ['Unknown: I thought so.']],
  ['plain text', 'Hello there.', ['Unknown: Hello there.']],
  [
    'turns with timestamps',
    'Here: [0m0s0ms - 0m3s200ms] Hi\nthere. [0m3s200ms-0m4s0ms] [ 1m4s5ms - 1m5s0ms ]Dora: Yes.',
    ['Unknown: Hi\nthere.', 'Unknown: Dora: Yes. @64005'],
  ],
  [
    'a list that lost its line breaks',
    '- Speaker 1 (male): "Shall we?" - Dora: Yes - at five: sharp.',
    ['Speaker 1: Shall we?', 'Dora Quill: Yes - at five: sharp.'],
  ],
  [
    'labels',
    '* Alice (f) : \'No.\'\r\nLi: Yes.\nQuill: So.\nzoë: Da.\nBob: ""\nno label\n',
    ['Alice Vance: No.', 'Li: Yes.', 'Dora Quill: So.', 'Zoë Park: Da.'],
  ],
])('%s', (_name, raw, expected) => {
  const lines = parseMtmdOutput(raw, START, roster).map(({ speaker, text, tsMs, isZarn }) => {
    expect(isZarn).toBe(false);
    return `${speaker}: ${text}${tsMs === START ? '' : ` @${tsMs - START}`}`;
  });
  expect(lines).toEqual(expected);
});

test("a short name doesn't take the lines of a longer one", () => {
  const [line] = parseMtmdOutput('Alice: Hi.', START, ['Li', 'Alice Vance']);
  expect(line?.speaker).toBe('Alice Vance');
});
