/*
 * Pins which command lines count as a launch by the browser: the exact flag or a path to the host
 * script, anywhere after the executable.
 */
import { expect, test } from 'vitest';

import { isNativeHostLaunch } from './nativeHostLaunch.ts';

test.each([
  [['kelvo', '--kelvo-native-host'], true],
  [['kelvo', 'chrome-extension://abc/', '--kelvo-native-host'], true],
  [['kelvo', '/opt/kelvo/dist/nativeHost.js'], true],
  [['kelvo', 'C:\\kelvo\\nativeHost.js'], true],
  [['--kelvo-native-host'], false],
  [['kelvo', '--kelvo-native-host=1'], false],
  [['kelvo', '/opt/notnativeHost.js'], false],
])("%o starts the browser's messaging host: %s", (argv, isHost) => {
  expect(isNativeHostLaunch(argv)).toBe(isHost);
});
