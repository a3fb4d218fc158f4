/*
 * Checks `isFromRight` on lines that mix scripts.
 */
import { expect, test } from 'vitest';

import { isFromRight } from './writingDirection.ts';

// `Redis` counts as an ordinary word but loses four to one; `محمد` loses one to four against the
// English around it.
test.each([
  ['ORD-421 لا يزال مفتوحًا', true],
  ['RetryWorker و DeadLetterQueue يحتاجان إلى مراجعة', true],
  ['Redis لا يستجيب منذ ساعة', true],
  ['استخدام Redis Streams', true],
  ['„ORD-421“ עדיין פתוח', true],
  ['Ask محمد about the timeout', false],
  ['محمد', true],
  ['ORD-421 is still open', false],
  ['重试次数', false],
  ['', false],
])('%s is written from right to left: %s', (line, expected) => {
  expect(isFromRight(line)).toBe(expected);
});
