/** What the browser is told to start the program with as its extension's messaging host. */
export const NATIVE_HOST_FLAG = '--kelvo-native-host';

/** Launchers that older builds installed pass the path of this script instead. */
const LEGACY_HOST_SCRIPT = /(^|[/\\])nativeHost\.[cm]?js$/;

/** The first argument is the executable itself and says nothing. */
export function isNativeHostLaunch(argv: readonly string[]): boolean {
  return argv.slice(1).some((arg) => arg === NATIVE_HOST_FLAG || LEGACY_HOST_SCRIPT.test(arg));
}
