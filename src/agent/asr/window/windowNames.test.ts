/*
 * Checks how calendar and page names are merged, which time the calendar is asked about, and what
 * happens when it answers late.
 */
import { expect, test, vi } from 'vitest';

import { namesForWindow } from './windowNames.ts';

const PAGE = ['ana ruiz', 'ANA RUIZ', 'Bo Li', 'BO LI', 'v2', 'Done.'];
const WINDOW = {
  meetingId: 'm',
  names: ['Bo Li'],
  windowStartMs: 5000,
  isAskedAgain: false,
} as const;

// The calendar's Ana Ruiz displaces the page's ANA RUIZ, but spellings that only the page has, Bo
// Li and BO LI, both stay.
test("the page's names are added to the calendar's", async () => {
  const seeder = async () => ['Ana Ruiz', 'Other-1'];
  expect(await namesForWindow({ ...WINDOW, names: PAGE }, seeder)).toEqual([
    'Ana Ruiz',
    'Bo Li',
    'BO LI',
  ]);
  // Without a meeting the calendar isn't asked, so ANA RUIZ is kept.
  const ofNoMeeting = { ...WINDOW, meetingId: undefined, names: PAGE };
  expect(await namesForWindow(ofNoMeeting, seeder)).toEqual(['ANA RUIZ', 'Bo Li', 'BO LI']);
});

test('a delayed window doesn’t get the people of the current meeting', async () => {
  const seeder = vi.fn(async () => []);
  await namesForWindow({ ...WINDOW, isAskedAgain: true }, seeder);
  expect(seeder).toHaveBeenCalledWith('m', 5000);
});

test('a window doesn’t wait for a slow calendar, and the next one has its names', async () => {
  let answer: (names: string[]) => void = () => undefined;
  const reading = new Promise<string[]>((resolve) => {
    answer = resolve;
  });
  // The calendar's promise is still pending after 5 ms, so the page's names are returned alone.
  // Once it's resolved, the same promise beats the timer in the second call.
  expect(await namesForWindow(WINDOW, () => reading, 5)).toEqual(['Bo Li']);
  answer(['Ana Ruiz']);
  expect(await namesForWindow(WINDOW, () => reading, 5)).toEqual(['Ana Ruiz', 'Bo Li']);
});
