/*
 * Checks which arguments of a model make a usable card reply, and what is dropped from them.
 */
import { expect, test } from 'vitest';

import { normalizeReply } from './normalizeReply.ts';

const sections = [{ heading: 'Answer', items: ['Twice'] }];

test('a reply needs a section with an item, and in a thread also a text for its bubble', () => {
  const diagrams = [{ label: 'Flow', content: 'a -> b' }];
  const whole = { content: 'Twice.', sections, diagrams };
  expect(normalizeReply({ ...whole, content: ' Twice. ' }, 'thread')).toEqual(whole);
  expect(normalizeReply({ ...whole, more: 1 }, 'detail')).toEqual(whole);
  expect(normalizeReply({ sections, content: ' ', diagrams: [{}] }, 'detail')).toEqual({
    sections,
  });
  expect(normalizeReply({ sections, content: ' ' }, 'thread')).toBeNull();

  // The first section has no items and goes, as does `null`. The second loses its numeric heading
  // and the item `4`, but keeps ` kept ` with its spaces.
  const mixed = [{ heading: 'No items', items: [] }, { heading: 4, items: [4, ' kept '] }, null];
  expect(normalizeReply({ sections: mixed }, 'detail')).toEqual({
    sections: [{ items: [' kept '] }],
  });
  // The bubble text is valid here, so `null` can only come from the sections.
  for (const unusable of [mixed.slice(0, 1), [], 'text', undefined]) {
    expect(normalizeReply({ content: 'Twice.', sections: unusable }, 'thread')).toBeNull();
  }
  expect(normalizeReply(null, 'detail')).toBeNull();
});
