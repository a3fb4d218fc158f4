import { expect, test } from 'vitest';

import { createScreenChangeTrigger } from './screenChangeTrigger.ts';

const SHORT = {
  no_frame: '-',
  not_settled: '~',
  no_change: '=',
  duplicate: 'd',
  ceiling: 'c',
  fired: 'F',
};

/** One letter for each different screen; "-" is a look without a frame. */
function reasonsFor(screens: string, maxFiresPerSession?: number): string {
  const trigger = createScreenChangeTrigger({ maxFiresPerSession });
  return screens
    .split('')
    .map((screen) => SHORT[trigger.observe(screen === '-' ? null : screen).reason])
    .join('');
}

test.each([
  ['a static screen never fires', 'AAAAA', '~====', undefined],
  ['a moving screen never fires', 'ABCDE', '~~~~~', undefined],
  [
    'each view fires once, when it has settled',
    'AAABBBCAABB-CCDCC',
    '~==~F=~~F~d-~=~~F',
    undefined,
  ],
  ['a look without a frame breaks the streak', 'AB-BB', '~~-~=', undefined],
  ['a known view is reported as such, even at the limit', 'ABBCCCBB', '~~F~c=~d', 1],
])('%s', (_name, screens, reasons, ceiling) => {
  expect(reasonsFor(screens, ceiling)).toBe(reasons);
});

test('a new meeting starts from scratch', () => {
  const trigger = createScreenChangeTrigger({ maxFiresPerSession: 1 });
  const fires = () => ['A', 'B', 'B'].map((screen) => trigger.observe(screen).fire);
  expect(fires()).toEqual([false, false, true]);
  trigger.reset();
  expect(fires()).toEqual([false, false, true]);
});
