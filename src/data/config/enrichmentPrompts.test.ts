/*
 * Checks the exact prompt text that the composer produces, first with the built-in bundle and then
 * with a small bundle written here. The first test matches patterns, which fix the order of the
 * sections and the blank lines between them but leave most of the wording open. The second
 * compares complete results, so even a changed separator in the rendered analysis fails it.
 */
import { expect, test } from 'vitest';

import type { MeetingAnalysis } from '../memory/meetingAnalysis.ts';
import { DEFAULT_BUNDLE } from './builtInBundle.ts';
import { composeEnrichmentPrompts } from './enrichmentPrompts.ts';

const builtIn = composeEnrichmentPrompts(DEFAULT_BUNDLE);

test('the analysis prompt contains only what is known, and ends with the transcript', () => {
  const { prompt } = builtIn.analysis({
    transcript: 'Ana: hi\nthe last line',
    participants: [' Ana ', ' '],
    projectMemory: '',
    userName: 'Zarn',
  });
  // The name ' ' disappears and ' Ana ' is trimmed. As `$` allows nothing after the transcript,
  // the built-in output instructions for this pass have to be blank.
  expect(prompt).toMatch(
    /^# Participants\n.+\n- Ana\n\n# The User\n.+: Zarn\n\n# Full Transcript\n\nAna: hi\nthe last line$/,
  );
  const bare = builtIn.analysis({ transcript: 'x', participants: [' '], projectMemory: 'notes' });
  expect(bare.prompt).toMatch(/^# Background — Project Memory[^]+\n\nnotes\n\n# Full Transcript/);
});

test("the bundle's templates are used for both passes", () => {
  const own = composeEnrichmentPrompts({
    version: 'v',
    prompts: {
      meetingAnalysis: { system: 'ANALYST', outputInstructions: 'OUT' },
      contextEnrichment: { system: 'KEEPER', outputInstructions: ' ' },
    },
  });
  expect(own.analysis({ transcript: 'x', projectMemory: '' })).toEqual({
    system: 'ANALYST',
    prompt: '# Full Transcript\n\nx\n\nOUT',
  });
  // Covers the gaps: an empty summary becomes `(none)`, a topic without a summary loses its colon,
  // and the empty `nextSteps` leaves no heading.
  const analysis: MeetingAnalysis = {
    summary: '',
    shortSummary: 'not shown',
    decisions: [{ decision: 'cache keys', context: 'load' }, { decision: 'ship' }],
    actions: [{ action: 'write it', owner: 'Ana', deadline: 'Friday' }],
    topics: [{ name: 'JWKS', summary: '' }],
    openQuestions: [{ text: 'who?' }, { text: 'when?' }],
    nextSteps: [],
  };
  expect(own.enrichment({ analysis, projectMemory: '' })).toEqual({
    system: 'KEEPER',
    prompt: [
      '# Project Memory',
      '(empty)',
      '',
      '# Meeting Analysis',
      '',
      'Summary: (none)',
      '',
      'Decisions:',
      '- cache keys (load)',
      '- ship',
      '',
      'Actions:',
      '- write it — owner: Ana, due Friday',
      '',
      'Topics:',
      '- JWKS',
      '',
      'Open questions: who?; when?',
    ].join('\n'),
  });
});
