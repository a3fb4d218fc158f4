/*
 * Checks the texts that go into and come out of the phone's answer run: system prompt, user
 * prompt, date formats and the spoken version of an answer. The prompts are tested through their
 * builders rather than rule by rule, so wording can change freely as long as the matched phrases
 * and the order of sections stay.
 */
import { expect, test } from 'vitest';

import type { RuleOptions } from './answerRules.ts';
import { formatLocalDateTimeLine, formatShortDateTime } from './dateTexts.ts';
import { deriveSpokenAnswer } from './spokenAnswer.ts';
import { buildMobileAnswerSystemPrompt } from './systemPrompt.ts';
import { buildMobileAnswerUserPrompt } from './userPrompt.ts';

test('without a repository, no part of the system prompt refers to one', () => {
  const prompt = buildMobileAnswerSystemPrompt({ repos: false });
  expect(prompt).not.toMatch(/repositor|local copy|`grep`|past decisions and the code/);
  // Calling the builder without options must give the variant with repositories, which also proves
  // that the phrases excluded above do occur otherwise.
  expect(buildMobileAnswerSystemPrompt()).toMatch(/their code repositories[^]+`grep`/);
});

test.each<[RuleOptions, RegExp | undefined]>([
  [{}, undefined],
  [{ browse: true, browseUnavailable: 'off' }, /→ `browse_business_tool`/],
  [{ browseUnavailable: 'off' }, /turn on computer use in Kelvo's Settings/],
  [{ browseUnavailable: 'extension' }, /open Chrome on the Mac/],
])('says how to read web pages with %j', (options, rule) => {
  // The match is case-sensitive, so a rule about web pages has to keep these capitals and stay on
  // a single line to be found.
  const lines = buildMobileAnswerSystemPrompt(options)
    .split('\n')
    .filter((line) => line.includes('WEB PAGE'));
  expect(lines).toEqual(rule ? [expect.stringMatching(rule)] : []);
});

/**
 * Months count from zero, so 6 is July. Local parts are used instead of a UTC string, which keeps
 * the expected texts the same in every time zone.
 */
const NOW = new Date(2026, 6, 4, 14, 5);

test('a simple question consists of the time, the question and what to do with it', () => {
  // Text made up of white space has to count as absent, so no heading may appear without content
  // below it.
  const blank = {
    memoryHead: ' ',
    recentMeetings: '\n',
    userName: ' ',
    history: [],
    briefDate: '',
  };
  expect(buildMobileAnswerUserPrompt({ question: ' Who? ', now: NOW, ...blank })).toBe(
    [
      'Current local date/time: Saturday 4 July 2026, 2:05 pm',
      '## Question (asked by voice from the phone)',
      'Who?',
      'Answer the question now and deliver it by calling emit_mobile_answer exactly once.',
    ].join('\n\n'),
  );
});

test('what changes with each question comes last, so that a server can cache the rest', () => {
  const prompt = buildMobileAnswerUserPrompt({
    question: 'And after that?',
    now: NOW,
    briefDate: '2026-07-03',
    likelyNext: '## Likely next',
    pastConsults: '## What you asked me before',
    calendarSnapshot: '{}',
    calendarSnapshotAt: new Date(2026, 6, 4, 9, 5).toISOString(),
    recentMeetings: '- a meeting',
    repoManifest: '## Your connected repositories',
    datedNotes: '## Team',
    memoryHead: 'React',
    userName: 'Mira',
    history: [{ question: 'First?', answerMarkdown: 'A.\nB.' }],
  });
  // Picks out the headings and the fixed opening lines, leaving section contents aside, so the
  // list below checks the order of the sections.
  expect(prompt.match(/^(?:##? .*|Current.*|- You were.*|\(The phone.*)$/gm)).toEqual([
    '## You (the person asking)',
    '## Project memory (pre-loaded)',
    '## Team',
    '## Your connected repositories',
    expect.stringContaining('## Your recent meetings'),
    '## Your upcoming schedule (pre-loaded snapshot, as of Saturday 4 July 2026, 9:05 am)',
    '## What you asked me before',
    '## Likely next',
    '## Conversation so far (this phone session, oldest first)',
    '- You were asked: "First?"',
    'Current local date/time: Saturday 4 July 2026, 2:05 pm',
    '## Question (asked by voice from the phone)',
    '(The phone was grounded on the 2026-07-03 morning bundle when this was asked.)',
  ]);
  expect(prompt).toContain('\n  You answered: A.\nB.\n');
});

test('only the last turns of an endless conversation are included', () => {
  const turn = (index: number) => ({ question: `Q${index}`, answerMarkdown: 'x'.repeat(20_000) });
  const history = [1, 2, 3, 4].map(turn);
  const prompt = buildMobileAnswerUserPrompt({ question: 'y'.repeat(50_000), now: NOW, history });
  expect(prompt.match(/"Q\d"/g)).toEqual(['"Q3"', '"Q4"']);
  // Uncut, the question and the two remaining answers would come to 50,000 + 2 × 20,000 = 90,000
  // characters, so dropping old turns isn't enough to pass.
  expect(prompt.length).toBeLessThan(60_000);
});

// Midnight and noon are both 0 modulo 12 and must read as 12.
test.each([
  [[0, 5], '12:05 am'],
  [[12, 0], '12:00 pm'],
  [[23, 59], '11:59 pm'],
] as const)('formats %j as %s', ([hour, minute], clock) => {
  const date = new Date(2026, 8, 29, hour, minute);
  expect(formatLocalDateTimeLine(date)).toBe(`Tuesday 29 September 2026, ${clock}`);
  expect(formatShortDateTime(date)).toBe(`Tue 29 Sep, ${clock}`);
});

/**
 * Numbered words show which end of a text was cut.
 */
const words = (count: number) => Array.from({ length: count }, (_, index) => `w${index}`).join(' ');

// Exactly 75 words pass unchanged; the 76th is replaced by an ellipsis directly after the 75th.
test.each([
  [
    '## Now\n\n- **Two** of `x`\n  1. see [the page](https://a.b/c) *soon*',
    'Now Two of x see the page soon',
  ],
  [words(75), words(75)],
  [words(76), `${words(75)}…`],
  ['\n  \n', ''],
])('turns %j into text to read aloud', (markdown, spoken) => {
  expect(deriveSpokenAnswer(markdown)).toBe(spoken);
});
