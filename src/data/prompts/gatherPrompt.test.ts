import { expect, test } from 'vitest';

import {
  buildAnswerFirstPrompt,
  buildSurfacingUserPrompt,
  splitSurfacingUserPrompt,
  type SurfacingPromptInput,
} from './gatherPrompt.ts';

const HEAD = {
  discoveredContext: {
    repos: [{ id: 'r1', name: 'web', branch: 'main' }],
    jiraProjects: [{ key: 'QPX', name: 'Storefront' }],
  },
  projectIdentity: { origin: 'override', dominant: null, historical: [], overrideText: 'QPX' },
  architectureMap: ' services/ holds the API ',
} satisfies Partial<SurfacingPromptInput>;

test('the head is identical from window to window, and the prompt consists of head and tail', () => {
  const first = { ...HEAD, transcriptWindow: 'Ana: the cache', detectedTopic: 'cache' };
  const later = {
    ...HEAD,
    transcriptWindow: 'Ben: the queue',
    alreadySurfacedTitles: ['cache'],
    directedQuestion: 'why?',
  };
  const { stableHead, variableTail } = splitSurfacingUserPrompt(first);
  expect(splitSurfacingUserPrompt(later).stableHead).toBe(stableHead);
  expect(`${stableHead}\n${variableTail}`).toBe(buildSurfacingUserPrompt(first));
  expect(stableHead).toContain('- web (id: r1, branch: main)');
  expect(stableHead).not.toContain('Confluence spaces:');
});

test('if nothing is stable, the head is empty', () => {
  const { stableHead, variableTail } = splitSurfacingUserPrompt({
    transcriptWindow: 'x',
    discoveredContext: { repos: [] },
    architectureMap: ' ',
  });
  expect(stableHead).toBe('');
  expect(variableTail).toMatch(/^Recent meeting transcript/);
});

const TASKS = {
  explicit: 'The engineer asked you directly: "what is JWKS?"',
  directed: 'Another participant just asked the engineer directly: "can we ship?"',
  screenChange: 'Nobody is speaking about the screen',
  topic: 'A concrete topic has already been detected in this window: "JWKS caching"',
  decide: 'is there a new, concrete, surfaceable topic here?',
  vision: 'You can see the current shared screen',
  cards: '### Earlier card',
};

const everything = {
  transcriptWindow: 'Ana: hello',
  explicitQuery: ' what is JWKS? ',
  directedQuestion: 'can we ship?',
  screenChangeTriggered: true,
  detectedTopic: 'JWKS caching',
  visionFrameAttached: true,
  recentCards: [{ title: 'Earlier card', content: 'text' }],
};

test.each<[string, SurfacingPromptInput, (keyof typeof TASKS)[]]>([
  ['a typed question takes priority over everything', everything, ['explicit']],
  [
    'then a question to the engineer, with the cards',
    { ...everything, explicitQuery: ' ' },
    ['directed', 'cards'],
  ],
  [
    'then a changed screen',
    { ...everything, explicitQuery: '', directedQuestion: '' },
    ['screenChange'],
  ],
  [
    'then a detected topic',
    { transcriptWindow: '', detectedTopic: 'JWKS caching', visionFrameAttached: true },
    ['topic', 'vision'],
  ],
  ['otherwise the model decides', { transcriptWindow: '' }, ['decide']],
])('%s', (_name, input, expected) => {
  const prompt = buildSurfacingUserPrompt(input);
  const found = Object.entries(TASKS).filter(([, text]) => prompt.includes(text));
  expect(found.map(([name]) => name)).toEqual(expected);
});

test('lists what was surfaced, whatever the page sent', () => {
  const alreadySurfacedTitles = [' A ', { cardId: 'srf_1', title: 'B' }, { title: '' }, 7, null];
  const prompt = buildSurfacingUserPrompt({ transcriptWindow: '', alreadySurfacedTitles });
  expect(prompt).toMatch(/\n- A\n- \[srf_1\] B\nThese cards are not frozen/);
});

test('the brief replaces the transcript and the task', () => {
  const prompt = buildSurfacingUserPrompt({
    ...everything,
    captureStartBrief: {
      event: {
        title: ' Refinement ',
        startAt: '2026-08-10T09:00:00Z',
        attendeeNames: ['Ana', ' '],
      },
      jiraProjects: [
        { key: 'QPX', name: 'Storefront' },
        { key: 'OPS', name: '' },
        { key: '', name: 'No key' },
      ],
    },
  });
  expect(prompt).toContain('"Refinement" (scheduled 2026-08-10T09:00:00Z)');
  expect(prompt).toContain('\nInvited: Ana.\n');
  expect(prompt).toContain('search: QPX (Storefront), OPS. Work out');
  expect(prompt).not.toMatch(/Invite notes|Recent meeting transcript|Another participant/);
});

test('the first answer may use only what is already known', () => {
  const prompt = buildAnswerFirstPrompt({ ...everything, recentCards: [] });
  expect(prompt).toContain('"can we ship?"');
  expect(prompt).not.toContain("engineer's screen");
});
