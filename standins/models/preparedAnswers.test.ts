/*
 * Checks which answer a question gets when no test scripts one. The questions go straight to
 * answerTo, without a server or a vendor's request format. The first tests pass no answers of
 * their own and so exercise the built-in list, while the last puts the sample meeting's answers
 * before it.
 */
import { expect, test } from 'vitest';

import { MEETING_ANALYSIS_JSON_SCHEMA } from '../../src/agent/enrichment/schemas.ts';
import { cardChatAnswers } from '../sampleMeeting/cardChatAnswers.ts';
import { chatAnswers } from '../sampleMeeting/chatAnswers.ts';
import { enrichmentAnswers } from '../sampleMeeting/enrichmentAnswers.ts';
import { phoneAnswers } from '../sampleMeeting/phoneAnswers.ts';
import type { ModelAsk } from './answers.ts';
import { answerTo } from './preparedAnswers.ts';

/**
 * Matches no built-in answer by itself: each case adds the tools or schema that it is about.
 */
const ask: ModelAsk = {
  model: 'm',
  system: '',
  userTexts: ['hi'],
  audio: [],
  tools: [],
  toolResults: [],
};
/**
 * A full name, which the built-in answer recognises by its ending, emit_card_reply.
 */
const reply = 'mcp__kelvo__emit_card_reply';

// The last column lists the expected calls. A tool result means that the reply was already
// delivered, so the second case falls through to plain text, which has no calls. Forcing the tool
// overrides that.
test.each([
  ['delivers through the tool on offer', { tools: [reply] }, [reply]],
  ['delivers once', { tools: [reply], toolResults: ['Done'] }, undefined],
  [
    'delivers when it is forced to',
    { tools: [reply], toolResults: ['Done'], forcedTool: reply },
    [reply],
  ],
])('%s', (_name, more, calls) => {
  expect(answerTo({ ...ask, ...more }, []).calls?.map(({ name }) => name)).toEqual(calls);
});

test('text matches the requested schema', () => {
  const schema = {
    type: 'object',
    properties: {
      detected: { type: 'boolean' },
      level: { enum: ['high', 'low'] },
      people: { type: 'array', items: { type: 'object', properties: {}, required: [] } },
      note: { type: 'string' },
    },
    required: ['detected', 'level', 'people'],
  };
  const { text } = answerTo({ ...ask, schema }, []);
  // The optional note is left out, the enum gives its first value, and the array gets one example
  // item.
  expect(JSON.parse(text ?? '')).toEqual({ detected: false, level: 'high', people: [{}] });
});

test.each([
  [
    'below a card',
    { tools: [reply], userTexts: ['\nThe engineer asks: Who wrote the migration?'] },
  ],
  ['in the chat', { tools: ['write_handoff'], userTexts: ['Current question:\nChange my name'] }],
  [
    'on the phone',
    { tools: ['emit_mobile_answer'], userTexts: ['## Question (new)\n\nWho am I?'] },
  ],
  [
    'about a meeting',
    { schema: MEETING_ANALYSIS_JSON_SCHEMA.schema, userTexts: ['[Ann]: Hello.'] },
  ],
])('%s, nothing pretends to understand', (_name, more) => {
  // These are tried before the built-in answers, and one that returns nothing passes the question
  // on.
  const prepared = [cardChatAnswers, chatAnswers, enrichmentAnswers, phoneAnswers];
  const answer = answerTo({ ...ask, ...more }, prepared);
  expect(JSON.stringify(answer)).toContain('no model was asked');
});
