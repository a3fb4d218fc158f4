import { execFileSync } from 'node:child_process';
import { join } from 'node:path';

import { expect, test } from 'vitest';

import { SETTINGS } from '../data/secureStore/settings.ts';
import { calledChannels } from './testChannels.ts';

// Names a forgotten handler within a second. Only the test of the whole program shows that handlers are
// registered.
test('each channel that a page calls is named where the program answers', () => {
  const files = ['*.ts', ':!*.test.ts', ':!bridge/'];
  const args = ['grep', '--untracked', '-hoE', "'[A-Za-z:-]+'", '--', ...files];
  const names = execFileSync('git', args, { cwd: join(import.meta.dirname, '..') });
  const answered = new Set(names.toString().split('\n'));
  const settings = Object.values(SETTINGS).flatMap(({ name }) => [`${name}:get`, `${name}:set`]);
  const unanswered = calledChannels().filter((channel) => !answered.has(`'${channel}'`));
  expect(unanswered.filter((channel) => !settings.includes(channel))).toEqual([]);
});
