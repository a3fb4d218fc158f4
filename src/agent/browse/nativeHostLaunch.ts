/** The argument with which the browser starts the program as its extension's messaging host. */
export const NATIVE_HOST_FLAG = '--kelvo-native-host';

/** Launchers that were installed by older builds pass the path of this script instead. */
const LEGACY_HOST_SCRIPT = /(^|[/\\])nativeHost\.[cm]?js$/;

/**
 * Returns whether the browser started this process as its messaging host. The first argument is only
 * the executable.
 */
export function isNativeHostLaunch(argv: readonly string[]): boolean {
  return argv.slice(1).some((arg) => arg === NATIVE_HOST_FLAG || LEGACY_HOST_SCRIPT.test(arg));
}
