/*
 * Checks how Markdown text is split into blocks, with one table row for each case: a name, the
 * input and the blocks expected. The elements built from those blocks aren't tested here.
 */
import { expect, test } from 'vitest';

import { type Block, blocksOf } from './markdown.ts';

test.each<[string, string, Block[]]>([
  ['lines of one paragraph', 'One\ntwo\n\nthree', [text('One\ntwo'), text('three')]],
  [
    'a list below its sentence',
    'Two things:\n- first\n  goes on\n* second\n1. step',
    [
      text('Two things:'),
      { kind: 'points', items: ['first goes on', 'second'] },
      { kind: 'steps', items: ['step'], first: 1 },
    ],
  ],
  [
    'code keeps its lines',
    '## Fix\n```ts\nif (a)\n\n  - b\n```\ndone',
    [{ kind: 'heading', text: 'Fix' }, { kind: 'code', text: 'if (a)\n\n  - b' }, text('done')],
  ],
  [
    'a number at the beginning',
    '57. Thursday.',
    [{ kind: 'steps', items: ['Thursday.'], first: 57 }],
  ],
  ['code that was cut off', '```\na', [{ kind: 'code', text: 'a' }]],
  ['nothing', ' \n', []],
])('%s', (_name, markdown, blocks) => {
  expect(blocksOf(markdown)).toEqual(blocks);
});

/**
 * Has to stay a function declaration: the table above calls it while the module loads, before a
 * `const` here would have its value.
 */
function text(words: string): Block {
  return { kind: 'text', text: words };
}
