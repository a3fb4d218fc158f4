/*
 * Checks the text and the system prompt that buildFusedRequest assembles, without asking a model.
 * blocksOf takes the last part of the request and splits it at blank lines, so that a test sees
 * the blocks in the order they are sent. The instruction comes first, followed by those blocks
 * that have something to say.
 */
import { expect, test } from 'vitest';

import type { FusedPromptVersion } from './fusedPrompts.ts';
import { buildFusedRequest, type FusedWindowInput } from './fusedRequest.ts';

const bare = { audioWavBase64: 'QQ==', windowStartMs: 0 };
const framed = { ...bare, frameJpegBase64: '/9j/' };

const blocksOf = (window: FusedWindowInput, systemPrompt?: string): string[] => {
  const last = buildFusedRequest(window, systemPrompt).parts.at(-1);
  return last && 'text' in last ? last.text.split('\n\n') : [];
};

test('blank and empty values add nothing to the request', () => {
  // The age is far above the limit for a stale frame, but there is no frame, so no note may
  // appear.
  const window = { names: [], terms: [' '], selfName: ' ', priorTranscript: '\n', frameAgeMs: 9e9 };
  expect(blocksOf({ ...bare, ...window, alreadySurfacedTitles: [] })).toHaveLength(1);
});

test('what is known about the meeting follows in a fixed order', () => {
  const blocks = blocksOf({
    ...bare,
    selfName: ' Zed ',
    names: ['Dora', 'Dora '],
    terms: ['Kelvo'],
    priorTranscript: ' Dora: Hi.\n',
    alreadySurfacedTitles: ['Shipping', 'Tests'],
  });
  expect(blocks.map((block) => block.slice(0, 35))).toEqual([
    'Transcribe this audio window and de',
    'The engineer this copilot serves is',
    'Name spellings seen so far — this l',
    'Known domain terms (use as spelling',
    'Earlier in this meeting (speaker-at',
    'Already surfaced earlier this meeti',
  ]);
  expect(blocks[1]).toContain('"Zed" ');
  // Names are joined as they come, neither trimmed nor deduplicated, hence the space before the
  // full stop.
  expect(blocks[2]).toContain(': Dora, Dora . Use');
  expect(blocks[4]).toMatch(/:\n"""\nDora: Hi\.\n"""$/);
  expect(blocks[5]).toMatch(/:\n- Shipping\n- Tests$/);
});

test.each([
  [undefined, null],
  [29_999, null],
  [30_000, '30s old'],
  [44_500, '45s old'],
])('notes the age of a frame that is %s ms old, if that matters', (frameAgeMs, note) => {
  const [, staleness] = blocksOf({ ...framed, frameAgeMs });
  // The limit of 30,000 ms itself counts as stale, and 44.5 seconds round up to 45. A null note
  // makes the whole expectation null, which means no second block.
  expect(staleness ?? null).toEqual(note && expect.stringContaining(note));
});

test('versions differ in their system prompt and in the length of the instruction', () => {
  const [v1, v2, v3] = (['v1', undefined, 'v3'] as const).map((promptVersion) => {
    const window = { ...bare, promptVersion };
    return { system: buildFusedRequest(window).system ?? '', instruction: blocksOf(window)[0] };
  });
  expect(v1?.instruction).toBe(v3?.instruction);
  expect(v1?.instruction).not.toBe(v2?.instruction);
  const added = v3?.system.split('\n').filter((rule) => !v2?.system.includes(rule));
  expect(added).toEqual([expect.stringMatching(/^- Read the prior transcript/)]);
});

test('an unknown version needs a separate system prompt', () => {
  const window = { ...bare, promptVersion: 'v4' as FusedPromptVersion };
  expect(() => buildFusedRequest(window)).toThrow('unknown fused prompt version: v4');
  // Only a missing prompt leads to the version lookup, so an empty one avoids the error. The
  // instruction is then the long one, as for anything but "v2".
  expect(buildFusedRequest(window, '').system).toBe('');
  expect(blocksOf(window, '')).toEqual(blocksOf({ ...bare, promptVersion: 'v1' }));
});
