import { expect, test } from 'vitest';

import type { SectionSource } from '../../../data/memory/card.ts';
import { normalizeCard } from './normalizeCard.ts';

const card = {
  type: 'context',
  title: 'Retries',
  sections: [{ heading: 'Why', items: ['Twice'] }],
};

test('a valid card is returned unchanged; one without a type or title isn’t a card', () => {
  expect(normalizeCard(card)).toEqual(card);
  for (const broken of [{ type: 'banner' }, { type: 'Context' }, { title: ' ' }, { title: 4 }]) {
    expect(normalizeCard({ ...card, ...broken })).toBeNull();
  }
  for (const input of [undefined, null, 'nope', 7, [card]]) expect(normalizeCard(input)).toBeNull();
});

test('what a model got wrong within a card is left out, and the rest is kept', () => {
  const given = {
    type: 'comparison',
    title: ' Queue or table ',
    sections: [
      null,
      { items: ['**valid** ', 42, null], source: 'web' },
      { heading: 'Only a heading', items: 'none' },
      { heading: 3, items: [] },
    ],
    supersedes: ' ask_1 ',
    diagrams: [{ label: 3, content: 'a -> b' }, { label: 'Empty', content: '' }, 'c'],
    sideBySideDiagrams: { left: { label: 'Queue', content: 'A' }, right: { content: 'B' } },
    more: 'dropped',
  };
  expect(normalizeCard(given)).toEqual({
    type: 'comparison',
    title: 'Queue or table',
    sections: [{ items: ['**valid** '] }, { heading: 'Only a heading', items: [] }],
    supersedes: 'ask_1',
    diagrams: [{ content: 'a -> b' }],
    sideBySideDiagrams: { left: { label: 'Queue', content: 'A' }, right: { content: 'B' } },
  });
  const empty = { supersedes: ' ', diagrams: [{ content: '' }], sections: 'none' };
  const oneSide = { sideBySideDiagrams: { left: { content: 'A' }, right: { content: '' } } };
  expect(normalizeCard({ ...card, ...empty, ...oneSide })).toEqual({ ...card, sections: [] });
});

test('a section keeps its source only if the run looked there', () => {
  const claim = (sources: readonly string[], calledTools: readonly string[], frame = false) => {
    const rejected: SectionSource[] = [];
    const sections = sources.map((source) => ({ items: ['said'], source }));
    const evidence = {
      calledTools,
      frameAttached: frame,
      onReject: (label: SectionSource) => rejected.push(label),
    };
    const kept = normalizeCard({ ...card, sections }, evidence)?.sections;
    expect(kept?.map(({ items }) => items)).toEqual(sources.map(() => ['said']));
    return { kept: kept?.map(({ source }) => source ?? '-').join(' '), rejected };
  };
  expect(claim(['repo', 'jira', 'transcript', 'inferred', 'Jira'], ['grep', 'web_search'])).toEqual(
    {
      kept: 'repo - transcript inferred -',
      rejected: ['jira'],
    },
  );
  const all = ['jira', 'confluence', 'slack', 'figma', 'archive', 'memory', 'screen'];
  const calls = [
    'mcp__kelvo__get_jira_ticket',
    'get_confluence_page',
    'mcp__kelvo__slack_search',
    'render_figma_frame',
    'search_transcript',
    'record_context_note',
  ];
  expect(claim(all, calls, true)).toEqual({ kept: all.join(' '), rejected: [] });
  expect(claim(['screen', 'screen'], calls).rejected).toEqual(['screen', 'screen']);
  const unchecked = { ...card, sections: [{ items: ['said'], source: 'jira' }] };
  expect(normalizeCard(unchecked)).toEqual(unchecked);
});
