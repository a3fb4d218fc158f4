import { mkdtemp, readFile, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { expect, test } from 'vitest';

import { refusePasswords } from './browserPreferences.ts';

test('a new profile keeps no passwords, and one in use changes in nothing else', async () => {
  const profile = await mkdtemp(join(tmpdir(), 'kelvo-profile-'));
  const path = join(profile, 'Default', 'Preferences');
  const preferences = async () => JSON.parse(await readFile(path, 'utf8')) as unknown;
  refusePasswords(profile);
  expect(await preferences()).toEqual({ credentials_enable_service: false });

  await writeFile(path, '{"browser":{"window":1},"credentials_enable_service":true}');
  refusePasswords(profile);
  expect(await preferences()).toEqual({
    browser: { window: 1 },
    credentials_enable_service: false,
  });
});
