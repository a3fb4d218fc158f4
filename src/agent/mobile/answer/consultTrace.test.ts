/*
 * Checks how finished tool calls become the short trace that is kept with an answer: which calls
 * are listed, what is removed from their texts and how failures appear. The calls are built by
 * hand, so no model or tool runs.
 */
import { expect, test } from 'vitest';

import type { FinishedCall } from '../../../core/run/bindTools.ts';
import { buildConsultTrace } from './consultTrace.ts';

const call = (more: Partial<FinishedCall> = {}): FinishedCall => ({
  tool: 'mcp__kelvo__grep',
  args: {},
  result: { content: [{ type: 'text', text: 'found' }] },
  ok: true,
  durationMs: 1,
  errorCode: undefined,
  ...more,
});

test('the first steps are listed, but never the answer itself', () => {
  const calls = Array.from({ length: 30 }, (_, index) => call({ args: { index } }));
  // The answer is the fourth of 31 calls. It must be removed before the list is cut to 25, or only
  // 24 lookups would remain.
  calls.splice(3, 0, call({ tool: 'mcp__kelvo__emit_mobile_answer' }));
  const trace = buildConsultTrace(calls);
  expect(trace.map(({ args }) => args)).toEqual(
    Array.from({ length: 25 }, (_, index) => `{"index":${index}}`),
  );
});

test('open tabs and keys stay on this machine', () => {
  const tabs = [{ title: 'Payslip', url: 'https://bank.example' }];
  const key = 'sk-abcdefghijklmnop';
  const text = JSON.stringify({ page: { openTabs: tabs }, kept: 'yes' });
  // The key starts after 291 characters. Cutting at 300 before masking would leave its first nine
  // or so, too few to be recognised.
  const [browse, code] = buildConsultTrace([
    call({
      args: { question: 'Open?', more: [{ tabs }] },
      result: { content: [{ type: 'text', text }] },
    }),
    call({ result: { content: [{ type: 'text', text: `${'x'.repeat(290)} ${key}` }] } }),
  ]);
  expect(browse).toMatchObject({
    args: '{"question":"Open?","more":[{}]}',
    resultHead: '{"page":{},"kept":"yes"}',
  });
  expect(code?.resultHead).toBe(`${'x'.repeat(290)} ***`);
});

test('a step says how it ended', () => {
  const thrown = call({ ok: false, errorCode: 'THREW', result: undefined });
  // A count of zero must be kept, as it differs from no count.
  const partial = { content: [], errorCode: 'PARTIAL', resultCount: 0 };
  expect(buildConsultTrace([thrown, call({ errorCode: 'PARTIAL', result: partial })])).toEqual([
    { tool: thrown.tool, args: '{}', ok: false, errorCode: 'THREW', resultHead: '' },
    {
      tool: thrown.tool,
      args: '{}',
      ok: true,
      errorCode: 'PARTIAL',
      resultCount: 0,
      resultHead: '',
    },
  ]);
});
