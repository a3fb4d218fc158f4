/*
 * Builds a small home folder with a snap, a script that starts it and later another browser, then
 * checks which program is found and where its profile goes. The steps build on each other: the
 * profile written for the snap is the one that moves in the loop.
 */
import { existsSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

import { expect, test, vi } from 'vitest';

import { newTestFolder } from '../../shared/testFolder.ts';
import { findChromium } from './findChromium.ts';
import { profileFolder } from './snap.ts';

test('a snap is the last choice, and the profile is always where the browser can write', () => {
  const home = newTestFolder();
  vi.stubEnv('HOME', home);
  // A profile below the temporary folder is never redirected, so that folder must lie outside this
  // home.
  vi.stubEnv('TMPDIR', '/elsewhere');
  const install = (path: string, script: string) => {
    mkdirSync(dirname(join(home, path)), { recursive: true });
    writeFileSync(join(home, path), `#!/bin/sh\n${script}`, { mode: 0o700 });
    return join(home, path);
  };
  install('usr/bin/snap', 'exec snapd');
  const starter = install('usr/bin/chromium-browser', 'exec /snap/bin/chromium "$@"');
  mkdirSync(join(home, 'usr/bin/chromium'));
  mkdirSync(join(home, 'snap/bin'), { recursive: true });
  const snap = join(home, 'snap/bin/chromium');
  // The link's target is named "snap", which marks it as a snap's command; the starter is
  // recognised by the path in its script.
  symlinkSync(join(home, 'usr/bin/snap'), snap);
  const env = { PATH: `${home}/snap/bin:${home}/usr/bin` };
  expect(findChromium(env)).toBe(snap);

  const usual = join(home, '.config/kelvo/browser');
  const inSnap = join(home, 'snap/chromium/common', usual);
  expect(profileFolder(snap, usual)).toBe(inSnap);
  expect(profileFolder(starter, usual)).toBe(inSnap);
  mkdirSync(inSnap, { recursive: true });
  writeFileSync(join(inSnap, 'data'), 'signed in');

  const other = install('usr/bin/microsoft-edge', 'exec edge');
  expect(findChromium(env)).toBe(other);
  // Whatever is installed or removed, the page keeps its data.
  for (const [program, place] of [
    [other, usual],
    [snap, inSnap],
    [other, usual],
  ] as const) {
    // Each call finds the profile in the other place and renames it, so the three rounds move it
    // out, back and out again.
    expect(profileFolder(program, usual)).toBe(place);
    expect(readFileSync(join(place, 'data'), 'utf8')).toBe('signed in');
  }
  expect(existsSync(inSnap)).toBe(false);
  vi.unstubAllEnvs();
});
