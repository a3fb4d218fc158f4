/*
 * Runs applyPreferences twice on one temporary profile, first without a preferences file and then
 * over one written by hand, and compares the JSON on disk. The second write relies on the Default
 * folder that the first run left.
 */
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import { expect, test } from 'vitest';

import { newTestFolder } from '../../shared/testFolder.ts';
import { applyPreferences } from './browserPreferences.ts';

test('a new profile gets the preferences, and in an existing one nothing else changes', async () => {
  const profile = newTestFolder();
  const path = join(profile, 'Default', 'Preferences');
  const preferences = async () => JSON.parse(await readFile(path, 'utf8')) as unknown;
  await applyPreferences(profile);
  const settled = { credentials_enable_service: false, net: { network_prediction_options: 2 } };
  expect(await preferences()).toEqual(settled);

  await writeFile(
    path,
    '{"browser":{"window":1},"credentials_enable_service":true,"net":{"other":3}}',
  );
  // The net group is merged by itself, so other: 3 stays beside the added option, while true
  // becomes false above it.
  await applyPreferences(profile);
  expect(await preferences()).toEqual({
    browser: { window: 1 },
    ...settled,
    net: { other: 3, ...settled.net },
  });
});
