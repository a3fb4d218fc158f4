import { expect, test } from 'vitest';

import { buildCardChatUserPrompt, type CardChatCard } from './cardChatPrompt.ts';

const CARD: CardChatCard = {
  id: 'srf_1',
  type: 'context',
  title: 'JWKS caching',
  sections: [{ heading: 'Now', items: ['no cache'] }, { items: ['5 calls a second'] }],
  diagrams: [{ label: 'flow', content: 'a -> b' }, { content: 'c' }],
  requestedQuery: 'is it "cached"?',
  triggerTranscript: 'Ana: the keys',
};

test('a request for more detail shows the card and ignores the thread', () => {
  const prompt = buildCardChatUserPrompt({
    card: CARD,
    mode: 'detail',
    userMessage: 'and now?',
    priorTurns: [{ role: 'user', content: 'before' }],
    transcriptWindow: '  ',
  });
  expect(prompt).toMatch(
    new RegExp(
      [
        '^The card the engineer is looking at:',
        'Type: context',
        'Title: JWKS caching',
        'Now:',
        '- no cache',
        '- 5 calls a second',
        'Diagram — flow:',
        '```',
        'a -> b',
        '```',
        '```',
        'c',
        '```',
        'The engineer originally asked Kelvo: "is it "cached"\\?"',
        'Transcript excerpt that triggered this card:',
        '> Ana: the keys',
        '',
        'Give engineering-depth',
      ].join('\n'),
    ),
  );
  expect(prompt).not.toMatch(/before|and now|Recent meeting transcript|General knowledge/);
});

test('a request in a thread shows the turns with their speakers, then the question', () => {
  const prompt = buildCardChatUserPrompt({
    card: { ...CARD, diagrams: [], requestedQuery: '', triggerTranscript: '' },
    mode: 'thread',
    userMessage: ' why? ',
    userName: ' Zarn ',
    priorTurns: [
      { role: 'user', content: 'is it slow?' },
      { role: 'assistant', content: 'Yes.', sections: [{ items: ['80 ms'] }] },
    ],
    transcriptWindow: ' Ana: hi ',
  });
  expect(prompt).toContain(
    [
      '- 5 calls a second',
      '',
      'Recent meeting transcript (most recent last):',
      '"""',
      'Ana: hi',
      '"""',
      '',
      'Thread history (oldest first):',
      'Zarn: is it slow?',
      'Kelvo: Yes.',
      '  - 80 ms',
      '',
      'The engineer asks:  why? ',
      '',
      'Answer the question above.',
    ].join('\n'),
  );
});
