/*
 * Feeds parseDetect a table of raw answers, from values that are no object to a question that
 * overrules the model's own "not detected".
 */
import { expect, test } from 'vitest';

import { parseDetect } from './detectVerdict.ts';

/**
 * Written out instead of importing EMPTY_DETECT, so that a change to that constant fails here.
 */
const nothing = { detected: false, affectsUser: false };
const question = 'Zed, when does it ship?';

// The string 'true' isn't a detection, yet its trimmed topic survives, because
// classifyDetectNegative needs it to tell 'below_confidence' from 'true_negative'. 'Context' fails
// on its capital letter and is left out, while 'urgent' becomes 'medium'.
test.each([
  [null, nothing],
  [[{ detected: true }], nothing],
  [
    { detected: 'true', topic: ' Shipping ' },
    { ...nothing, topic: 'Shipping' },
  ],
  [{ detected: true, topic: ' ', affectsUser: true }, nothing],
  [
    {
      detected: true,
      topic: 'Shipping',
      type: 'Context',
      materiality: 'urgent',
      triggerPhrase: ' ',
    },
    { detected: true, topic: 'Shipping', materiality: 'medium', affectsUser: false },
  ],
  [
    {
      detected: true,
      topic: 'Shipping',
      type: 'comparison',
      materiality: 'low',
      triggerPhrase: ' ship it ',
      affectsUser: true,
      directedQuestion: '',
    },
    {
      detected: true,
      topic: 'Shipping',
      type: 'comparison',
      materiality: 'low',
      triggerPhrase: 'ship it',
      affectsUser: true,
    },
  ],
  [
    { detected: false, topic: '', materiality: 'low', directedQuestion: ` ${question} ` },
    {
      detected: true,
      topic: question,
      triggerPhrase: question,
      materiality: 'high',
      affectsUser: true,
      directedQuestion: question,
    },
  ],
])('reads the verdict %j', (raw, expected) => {
  expect(parseDetect(raw)).toEqual(expected);
});
