import { expect, test } from 'vitest';

import { namesForWindow } from './windowNames.ts';

const PAGE = ['ana ruiz', 'ANA RUIZ', 'Bo Li', 'BO LI', 'v2', 'Done.'];

test("the page adds to the calendar's names", async () => {
  const seeder = async () => ['Ana Ruiz', 'Other-1'];
  expect(await namesForWindow('m', PAGE, seeder)).toEqual(['Ana Ruiz', 'Bo Li', 'BO LI']);
  expect(await namesForWindow(undefined, PAGE, seeder)).toEqual(['ANA RUIZ', 'Bo Li', 'BO LI']);
});

test('a window gives up on a slow calendar, and the next one finds its names', async () => {
  let answer: (names: string[]) => void = () => undefined;
  const reading = new Promise<string[]>((resolve) => {
    answer = resolve;
  });
  expect(await namesForWindow('m', ['Bo Li'], () => reading, 5)).toEqual(['Bo Li']);
  answer(['Ana Ruiz']);
  expect(await namesForWindow('m', ['Bo Li'], () => reading, 5)).toEqual(['Ana Ruiz', 'Bo Li']);
});
