/*
 * Runs the session log on real files in a test folder. The first test takes one ref through a
 * kill, a lost folder and a deletion, with a second log opened on the same folder as the restarted
 * program; the other one tries refs that are no file names.
 */
import { appendFile, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';

import { afterEach, expect, test, vi } from 'vitest';

import { newTestFolder } from '../../../shared/testFolder.ts';
import type { CodingStepEvent } from '../record/codingStep.ts';
import { createSessionLog, isSessionRef, sessionLogDir } from './sessionLog.ts';

afterEach(() => vi.restoreAllMocks());

const said = (seq: number): CodingStepEvent => ({ type: 'message', text: 'blåbær\n', seq, at: '' });

test('every step can be read again, whatever a killed program left at the end', async () => {
  const folder = sessionLogDir(newTestFolder());
  const file = join(folder, 's1.jsonl');
  const killed = createSessionLog(folder);
  killed.append('s1', said(1));
  expect(await killed.read('s1')).toEqual([said(1)]);
  // Half a line without a line break. Reading skips it because it can't be parsed, and the new
  // log's first write puts a line break before step 2, which would otherwise be glued to it.
  await appendFile(file, '{"type":"message","seq":2,"te');
  const log = createSessionLog(folder);
  expect(await log.read('s1')).toEqual([said(1)]);
  log.append('s1', said(2));
  log.append('s1', said(3));
  expect(await log.read('s1')).toEqual([said(1), said(2), said(3)]);
  expect((await stat(file)).mode & 0o777).toBe(0o600);
  // The log still counts the file's last line as complete, but each write creates the folder if
  // it's missing.
  await rm(folder, { recursive: true });
  log.append('s1', said(4));
  expect(await log.read('s1')).toEqual([said(4)]);
  log.remove('s1');
  log.remove('s1');
  expect(await log.read('s1')).toEqual([]);
});

test('a ref can’t lead to another file', async () => {
  const logged = vi.spyOn(console, 'error').mockReturnValue();
  const log = createSessionLog(newTestFolder());
  for (const ref of ['', 'a/b', '..', 'x'.repeat(129)]) {
    expect(isSessionRef(ref)).toBe(false);
    expect(() => log.append(ref, said(1))).toThrow(`Invalid session ref: ${ref}`);
    expect(await log.read(ref)).toEqual([]);
    log.remove(ref);
  }
  expect(isSessionRef('x'.repeat(128))).toBe(true);
  // These come from `remove` alone, once per ref: `append` throws, and `read` returns an empty
  // list silently.
  expect(logged).toHaveBeenCalledTimes(4);
});
