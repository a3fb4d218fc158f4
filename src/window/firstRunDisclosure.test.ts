import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import { expect, test, vi } from 'vitest';

import { newTestFolder } from '../shared/testFolder.ts';
import {
  createDefaultFirstRunDisclosure,
  type FirstRunDisclosure,
  showFirstRunDisclosure,
} from './firstRunDisclosure.ts';

/**
 * Presents the text to a user who answers like this. Returns how often it was shown and what was
 * opened.
 */
async function present(disclosure: FirstRunDisclosure, answer: number | Error) {
  const opened: string[] = [];
  let shown = 0;
  await showFirstRunDisclosure(
    disclosure,
    async () => {
      shown += 1;
      if (answer instanceof Error) throw answer;
      return { response: answer };
    },
    async (url) => void opened.push(url),
    'https://app.test/terms',
  );
  return { shown, opened };
}

test('is shown until it is answered, then never again', async () => {
  const folder = newTestFolder();
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  const first = await createDefaultFirstRunDisclosure(folder);
  expect(await present(first, new Error('no display'))).toEqual({ shown: 1, opened: [] });
  expect(warn).toHaveBeenCalledOnce();
  warn.mockRestore();
  expect(await present(first, 1)).toEqual({ shown: 1, opened: ['https://app.test/terms'] });
  expect(await present(first, 0)).toEqual({ shown: 0, opened: [] });
  expect(await readFile(join(folder, 'kelvo-disclosure.json'), 'utf8')).toBe(
    '{"shownVersion":"2026-09-20"}',
  );
  expect((await createDefaultFirstRunDisclosure(folder)).needsShowing()).toBe(false);
});

test.each(['{"shownVersion":"2030-01-01"}', '{"shownVersion":20260920}', 'not JSON'])(
  'is still shown if the file contains %s',
  async (content) => {
    const folder = newTestFolder();
    await writeFile(join(folder, 'kelvo-disclosure.json'), content);
    expect((await createDefaultFirstRunDisclosure(folder)).needsShowing()).toBe(true);
  },
);

test('an answer that can’t be stored applies only to this process', async () => {
  const folder = join(newTestFolder(), 'user-data');
  await writeFile(folder, 'a file where the folder should be');
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  const disclosure = await createDefaultFirstRunDisclosure(folder);
  expect(await present(disclosure, 0)).toEqual({ shown: 1, opened: [] });
  expect(warn).toHaveBeenLastCalledWith(
    '[KELVO Desktop] Could not persist first-run disclosure:',
    expect.any(String),
  );
  warn.mockRestore();
  expect(disclosure.needsShowing()).toBe(false);
  expect((await createDefaultFirstRunDisclosure(folder)).needsShowing()).toBe(true);
});
