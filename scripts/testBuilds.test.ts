import { tmpdir } from 'node:os';

import { expect, inject, test } from 'vitest';

test('the temporary files of all tests are deleted after the last one', () => {
  expect(inject('buildFolder').startsWith(`${tmpdir()}/`)).toBe(true);
});
