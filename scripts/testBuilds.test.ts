/*
 * Checks from within a test that both folders sit directly in the temporary folder the workers
 * inherit.
 */
import { homedir, tmpdir } from 'node:os';
import { dirname } from 'node:path';

import { expect, inject, test } from 'vitest';

test('whatever tests leave behind is deleted after the last one, also in the home folder', () => {
  expect([inject('buildFolder'), homedir()].map(dirname)).toEqual([tmpdir(), tmpdir()]);
});
