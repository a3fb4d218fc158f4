/*
 * Checks prepared answers that depend on how much of the meeting was heard or is remembered: the
 * analysis of a meeting cut short, a briefing based on earlier facts, and a chat that searches
 * past meetings. The answer functions are called directly, without a server or a model.
 */
import { expect, test } from 'vitest';

import { MEETING_ANALYSIS_JSON_SCHEMA } from '../../src/agent/enrichment/schemas.ts';
import { buildBriefingUserPrompt } from '../../src/data/prompts/briefingPrompt.ts';
import { asRecord, parseJson } from '../../src/shared/input.ts';
import type { ModelAsk } from '../models/answers.ts';
import { briefingAnswers } from './briefingAnswers.ts';
import { chatAnswers } from './chatAnswers.ts';
import { enrichmentAnswers } from './enrichmentAnswers.ts';
import { SCRIPT } from './script.ts';
import { FACTS } from './writeUps.ts';

/**
 * An empty request. Each test overrides only the fields that its answer depends on.
 */
const ask: ModelAsk = {
  model: 'm',
  system: '',
  userTexts: [],
  audio: [],
  tools: [],
  toolResults: [],
};

// The decisions count from the end of the lines that settle them, at 53.8 and 60.6 s. At 45 s, the
// engineer is still answering the question.
test.each([
  [10, 0],
  [45, 0],
  [54, 1],
  [65, 2],
])('after %i seconds, the sample meeting has decided %i things', (seconds, decided) => {
  // A line that is still being spoken at the cut is left out entirely.
  const said = SCRIPT.filter(({ to }) => to <= seconds).map(({ text }) => text);
  const { schema } = MEETING_ANALYSIS_JSON_SCHEMA;
  const answer = enrichmentAnswers({ ...ask, schema, userTexts: said });
  expect(asRecord(parseJson(answer?.text ?? ''))['decisions']).toHaveLength(decided);
});

test('the next briefing still knows what an earlier meeting decided', () => {
  const prompt = buildBriefingUserPrompt({
    meetingTitle: 'Order service',
    projectMemoryMarkdown: FACTS.map(({ content }) => `- ${content}`).join('\n'),
    priorInstance: { title: 'Order service', startedAt: '2026-06-01T10:00:00+02:00' },
  });
  const answer = briefingAnswers({ ...ask, tools: ['emit_briefing'], userTexts: [prompt] });
  const briefing = JSON.stringify(answer?.calls?.[0]?.args);
  expect(briefing).toContain('Orders carry an idempotency key');
  expect(briefing).not.toContain('nobody has decided');
});

test('the chat looks for the meeting that decided something', () => {
  const question = 'Today is Monday.\n\nWhat did we decide about the retries?';
  const found = [
    '2 matching meeting(s)',
    '- [2026-06-01] Order service (meetingId: whole)',
    '- [2026-06-02] Order service (meetingId: stopped)',
  ].join('\n');
  const page = (id: string, more = '') =>
    `# Order service\nDate: 2026-06-02\nmeetingId: ${id}\n${more}`;
  // Replays the chat from the start with the tool results so far, so each call below stands for
  // its next step.
  const answerTo = (...toolResults: string[]) =>
    chatAnswers({
      ...ask,
      tools: ['write_handoff', 'search_past_meetings', 'get_meeting_detail'],
      userTexts: [question],
      toolResults,
    });
  const pages = [page('stopped'), page('whole', '\n## Decisions (1)\n- Orders get a key')];
  // The search lists the stopped meeting second, but it is opened first. Its page has no
  // decisions, so the chat must go on to the other one before it answers.
  expect(answerTo(found)?.calls?.[0]?.args).toEqual({ meetingId: 'stopped' });
  expect(answerTo(found, pages[0]!)?.calls?.[0]?.args).toEqual({ meetingId: 'whole' });
  expect(answerTo(found, ...pages)?.text).toContain('**Orders get a key**');
});
