import { expect, test } from 'vitest';

import { normalizeBriefingSections } from '../../core/tools/deliveries/briefingSections.ts';
import { type BriefingPromptContext, buildBriefingUserPrompt } from './briefingPrompt.ts';

const PRIOR = { title: 'Refinement', startedAt: '2026-08-03T09:00:00Z', decisions: ['ship it'] };
const CLOSING = 'deliver it by calling emit_briefing exactly once.';

test.each<[string, BriefingPromptContext, RegExp]>([
  [
    'continuity with a prior instance',
    { meetingTitle: 'Refinement', priorInstance: PRIOR },
    /^## Prior Instance[^]*\*\*When:\*\* 2026-08-03T09:00:00Z\n\n\*\*Decisions:\*\*\n- ship it\n\n## Upcoming Meeting[^]*\n\nOpen the briefing with continuity/,
  ],
  [
    'a cold start from the invite',
    { meetingTitle: 'Sync', attendees: ['Ana', 'Ben'], projectMemoryMarkdown: ' # Memory ' },
    /^# Memory\n\n## Upcoming Meeting\n\n\*\*Title:\*\* Sync\n\*\*Attendees:\*\* Ana, Ben\n\nNo prior instance/,
  ],
  [
    'little context, whatever the memory contains',
    { meetingTitle: 'Sync', attendees: [], calendarNotes: ' ', projectMemoryMarkdown: '# Memory' },
    /\*\*Title:\*\* Sync\n\nYou have almost no context/,
  ],
])('%s', (_name, context, shape) => {
  const prompt = buildBriefingUserPrompt(context);
  expect(prompt).toMatch(shape);
  expect(prompt.endsWith(CLOSING)).toBe(true);
});

test('sections are trimmed, limited after removing blank items, and kept by position', () => {
  const sections = normalizeBriefingSections({
    context: ['', ' a ', 7, 'b', 'c', 'd'],
    keyItems: 'not a list',
    headsUp: ['Nothing notable.'],
  });
  expect(sections).toEqual([['a', 'b', 'c'], [], [], [], ['Nothing notable.']]);
});

test.each([[null], ['text'], [{}], [{ context: [' '] }]])('no briefing from %j', (input) => {
  expect(normalizeBriefingSections(input)).toBeNull();
});
