/*
 * Checks both ends of the probe without a network: how a model's answer becomes a result, and what
 * request is built.
 */
import { expect, test } from 'vitest';

import { buildCalloutProbeRequest, probeCallout } from './calloutProbe.ts';

// Only the boolean true counts as a call, so the string "true" means that nobody called. With
// toStrictEqual, a blank question must be absent from the result, not just undefined.
test.each([
  [
    '{"calledOut": true, "question": " Sam, are you in? "}',
    { calledOut: true, question: 'Sam, are you in?' },
  ],
  ['{"calledOut": true, "question": " "}', { calledOut: true }],
  ['{"calledOut": "true", "question": "Sam?"}', { calledOut: false }],
  ['[true]', { calledOut: false }],
  ['Yes!', { calledOut: false }],
  [undefined, { calledOut: false }],
])('reads the answer %j', async (answer, expected) => {
  const generate = () => Promise.resolve(answer);
  expect(await probeCallout({ audioWavBase64: 'UklG' }, generate)).toStrictEqual(expected);
});

test('an engineer whose name is unknown is called "the engineer"', () => {
  const { system, parts } = buildCalloutProbeRequest('UklG', ' ');
  expect(system).toBeUndefined();
  expect(parts).toEqual([
    { inlineData: { mimeType: 'audio/wav', data: 'UklG' } },
    {
      text: expect.stringMatching(
        /The engineer is the engineer\. Set .* addresses the engineer by name/,
      ),
    },
  ]);
});
