/*
 * Checks at which call a wrapped tool stops reaching the tool beneath it, and which results count
 * as finding nothing. Every budget test creates its own budget, so no counts carry over. `wrap`
 * compares the counts with the limits before and after a call, so the last permitted call still
 * returns its real result, with the note added, and later ones get a refusal.
 */
import { expect, test } from 'vitest';

import { textResult, testTool } from '../connectors/testTool.ts';
import { createCallBudget } from './callBudget.ts';
import { isUnproductiveResult } from './unproductiveResult.ts';

const NOTE =
  "\n\n[Kelvo: stop searching search_jira — you've hit the search budget; answer from what you have.]";

test('the eighth call of a search is its last, however many run in parallel', async () => {
  const { tool, calls } = testTool('mcp__kelvo__search_jira', textResult('{"totalResults":1}'));
  const budget = createCallBudget();
  const wrapped = budget.wrap(tool);
  // All ten calls pass the limit check before any result arrives. Eight raise the total from 0 to
  // 8 and two are refused, so by the time the eight resume, each of them finds the total at 8 and
  // adds the note.
  const results = await Promise.all(Array.from({ length: 10 }, () => wrapped.execute({})));
  expect(calls()).toBe(8);
  expect(results[7]).toEqual(textResult(`{"totalResults":1}${NOTE}`));
  expect(results[9]).toEqual({
    content: [
      {
        type: 'text',
        text: 'SEARCH BUDGET REACHED for search_jira: you have called it enough this answer without pinning the fact down. Do NOT call search_jira again — answer from what you already have, and state plainly what you could not find. Re-phrasing the same query will not help.',
      },
    ],
    ok: false,
    isError: true,
    errorCode: 'SEARCH_BUDGET_EXHAUSTED',
    resultCount: 0,
  });
  const name = tool.name;
  expect(budget.stats()).toEqual({
    total: { [name]: 8 },
    unproductive: {},
    blocked: { [name]: 2 },
  });
});

test('three searches that find nothing are enough, except in meetings', async () => {
  const empty = textResult('{"totalResults":0}');
  const found = textResult('{"totalResults":2}');
  const search = testTool('mcp__kelvo__search_confluence', empty, empty, found, empty);
  const meetings = testTool('mcp__kelvo__search_past_meetings', empty);
  const budget = createCallBudget();
  const [wiki, past] = [budget.wrap(search.tool), budget.wrap(meetings.tool)];
  // The wiki's misses go 1, 2, 2, 3: the successful third search doesn't reset them, so the fourth
  // call is the last. Meeting searches have no limit on misses and stop at eight calls.
  for (let call = 0; call < 10; call += 1) {
    await wiki.execute({});
    await past.execute({});
  }
  expect([search.calls(), meetings.calls()]).toEqual([4, 8]);
});

test('other tools and failing calls pass through, and an image is followed by the note', async () => {
  const budget = createCallBudget({ hardLimit: 1, budgetedTools: new Set(['a', 'b']) });
  const { tool } = testTool('read_file', textResult('x'));
  expect(budget.wrap(tool)).toBe(tool);
  const failing = { ...testTool('a').tool, execute: () => Promise.reject(new Error('down')) };
  // The total rises before the tool runs, so a call that throws still uses up budget, but the
  // rejection skips the check for misses.
  await expect(budget.wrap(failing).execute({})).rejects.toThrow('down');
  expect(budget.stats()).toMatchObject({ total: { a: 1 }, unproductive: {} });
  const image = { type: 'image', data: '', mimeType: 'image/png' } as const;
  const shown = await budget.wrap(testTool('b', { content: [image] }).tool).execute({});
  expect(shown.content.map(({ type }) => type)).toEqual(['image', 'text']);
});

// A `resultCount` outweighs the wording, as "no hits" with a count of 3 shows. Words inside found
// messages or lines don't make a result a miss.
test.each([
  [textResult('x', { isError: true }), true],
  [{ ok: false }, true],
  [textResult('x', { resultCount: 0 }), true],
  [textResult('{"totalResults": 0,"tickets":[]}'), true],
  [textResult('No matches for /retry/.'), true],
  [textResult('No files matching *.rs.'), false],
  // A result may itself contain "no results found".
  [textResult('{"totalResults":1,"tickets":[{"summary":"No results found page"}]}'), false],
  [textResult('{"count":1,"messages":[{"text":"no match, sorry"}]}'), false],
  [textResult('no hits', { resultCount: 3 }), false],
  [textResult("Matching lines (1 shown):\nerrors.ts:3: 'no user found'"), false],
  [textResult('{"count":0,"messages":[]}'), false],
  [null, false],
  ['no results', false],
])('recognises whether %j is unproductive: %s', (result, expected) => {
  expect(isUnproductiveResult(result)).toBe(expected);
});
