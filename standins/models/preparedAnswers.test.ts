import { expect, test } from 'vitest';

import type { ModelAsk } from './answers.ts';
import { answerTo } from './preparedAnswers.ts';

const ask: ModelAsk = {
  model: 'm',
  system: '',
  userTexts: ['hi'],
  audio: [],
  tools: [],
  toolResults: [],
};
const reply = 'mcp__kelvo__emit_card_reply';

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
  expect(JSON.parse(text ?? '')).toEqual({ detected: false, level: 'high', people: [{}] });
});
