import { mkdir, readdir, readFile, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import { afterEach, beforeEach, expect, test, vi } from 'vitest';

import { createSettingsFile } from './settingsFile.ts';
import { newTestFolder } from './testFolder.ts';

function newPath(): string {
  return join(newTestFolder(), 'deep', 'settings.json');
}

beforeEach(() => void vi.spyOn(console, 'warn').mockReturnValue());
afterEach(() => void vi.restoreAllMocks());

test('overlapping saves finish in order, complete and owner-only, and leave nothing else behind', async () => {
  const path = newPath();
  const file = createSettingsFile(path);
  expect(await file.load()).toBeUndefined();
  expect(console.warn).not.toHaveBeenCalled();
  await Promise.all([1, 2, 3].map((n) => file.save({ n, padding: 'x'.repeat(100_000 / n) })));
  expect(JSON.parse(await readFile(path, 'utf8'))).toMatchObject({ n: 3 });
  expect((await stat(path)).mode & 0o777).toBe(0o600);
  expect(await readdir(join(path, '..'))).toEqual(['settings.json']);
});

test('a damaged file counts as empty, stays in place, and is kept when the next save replaces it', async () => {
  const path = newPath();
  await createSettingsFile(path).save({ keys: 1 });
  await writeFile(path, '{"keys": "half a');
  const file = createSettingsFile(path);
  expect(await file.load()).toBeUndefined();
  expect(console.warn).toHaveBeenCalledOnce();
  // This can't be converted to JSON, so the write fails, as on a full disk.
  await expect(file.save(undefined)).rejects.toThrow();
  expect(await readFile(path, 'utf8')).toBe('{"keys": "half a');
  await file.save({ keys: 2 });
  await file.save({ keys: 3 });
  expect(await readFile(`${path}.damaged`, 'utf8')).toBe('{"keys": "half a');
  expect(await file.load()).toEqual({ keys: 3 });
});

test('something that can’t be read as a file is set aside as well', async () => {
  const path = newPath();
  await mkdir(path, { recursive: true });
  await writeFile(join(path, 'inside'), 'kept');
  const file = createSettingsFile(path);
  expect(await file.load()).toBeUndefined();
  await file.save({ n: 1 });
  expect(await file.load()).toEqual({ n: 1 });
  expect(await readFile(join(`${path}.damaged`, 'inside'), 'utf8')).toBe('kept');
});
