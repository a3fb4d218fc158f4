import { expect, test } from 'vitest';

import { toJson } from './longTexts.ts';

const SOUND = 'UklG+/=='.repeat(20_000);

test.each([
  ['short texts', { text: 'a — "b"' }],
  ['long texts between others', { name: 'Zoë', sound: SOUND, list: [SOUND, '“😀”', `${SOUND}A`] }],
  ['a long text that JSON escapes', { sound: SOUND, text: `${SOUND}"}` }],
  ['a long text beyond ASCII', `${SOUND}é`],
])('%s stay what they are', (_name, value) => {
  expect(toJson(value, '\n').toString()).toBe(`${JSON.stringify(value)}\n`);
});
