/*
 * Checks the words that switch a stream off, how a build is recognised as packaged, and what the
 * banner prints after the recording policy has run. The policy changes the environment object it
 * is given, so the banner tests pass the same object to both, policy first.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

import {
  applyCorpusRecordingPolicy,
  isExplicitlyDisabled,
  resolveBuildFlavour,
} from '../../trust/recordingSwitches.ts';
import { printRecordingBanner } from './recordingBanner.ts';

const log = vi.fn<(line: string) => void>();
const error = vi.fn<(line: string) => void>();
beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(log);
  vi.spyOn(console, 'error').mockImplementation(error);
});
// The spies hand their calls to `log` and `error`, which live as long as the module, so these are
// reset too, or calls would carry over into the next test.
afterEach(() => {
  vi.restoreAllMocks();
  log.mockReset();
  error.mockReset();
});

test('a stream is off only for the words that mean "off"', () => {
  const off = ['0', 'false', ' OFF ', 'No\n'];
  const on = [undefined, '', '1', 'yes', 'disabled', 'off!'];
  expect([...off, ...on].filter(isExplicitlyDisabled)).toEqual(off);
});

// An explicit `appIsPackaged` wins over the path. Otherwise the name of the executable decides,
// which on Windows must include ".exe". With nothing to go by, the answer is "packaged", the
// flavour that doesn't record.
test.each([
  [{ appIsPackaged: false, execPath: '/opt/kelvo/kelvo' }, 'dev'],
  [{ appIsPackaged: true, execPath: '/usr/bin/electron' }, 'packaged'],
  [{ execPath: '/usr/lib/electron/Electron' }, 'dev'],
  [{ execPath: '/Apps/Electron Helper (Renderer)', platform: 'darwin' }, 'dev'],
  [{ execPath: '/Apps/Kelvo Helper (Renderer)', platform: 'darwin' }, 'packaged'],
  [{ execPath: 'C:\\dev\\electron.exe', platform: 'win32' }, 'dev'],
  [{ execPath: 'C:\\dev\\electron', platform: 'win32' }, 'packaged'],
  [{ execPath: '' }, 'packaged'],
  [{}, 'packaged'],
] as const)('recognises the build of %o as %s', (process, flavour) => {
  expect(resolveBuildFlavour(process)).toBe(flavour);
});

test('a packaged build records nothing, whatever its environment says', () => {
  const env = { KELVO_BAKEOFF_RECORD: '1', KELVO_CORPUS_ROOT: '/corpus' };
  applyCorpusRecordingPolicy(env, 'packaged');
  printRecordingBanner('packaged', env);
  // One line is expected although a root is configured, because with no stream on there is no
  // place to show.
  expect(log.mock.calls).toEqual([
    [
      '[KELVO Desktop] Build flavour: PACKAGED · corpus recording ON: none · OFF: capture-dump, frames, bakeoff-av, interactions',
    ],
  ]);
  expect(error).not.toHaveBeenCalled();
});

test('the banner shows what is recorded, and where', () => {
  const env = { KELVO_PERSIST_FRAMES: '0', KELVO_CORPUS_ROOT: '/corpus' };
  applyCorpusRecordingPolicy(env, 'dev');
  printRecordingBanner('dev', env);
  expect(log.mock.calls.flat()).toEqual([
    '[KELVO Desktop] Build flavour: DEV · corpus recording ON: capture-dump, bakeoff-av, interactions · OFF: frames',
    '[KELVO Desktop] corpus root → /corpus (env)',
  ]);
  // This environment still has three streams on, which contradicts the packaged flavour and must
  // raise the alarm.
  printRecordingBanner('packaged', env);
  expect(error.mock.calls.flat()).toEqual([
    '[KELVO Desktop] ⛔ PACKAGED build with corpus recording ON — corpusRecordingPolicy did not apply.',
  ]);
});
