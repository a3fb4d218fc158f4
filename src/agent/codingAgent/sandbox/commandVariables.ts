/** The environment of commands. */
import type { Env } from '../../../shared/env.ts';
import { CERTIFICATES, GO_SERVERS } from '../../../shared/terminalPath.ts';

const ENV_ALLOW: ReadonlySet<string> = new Set([
  'PATH',
  'HOME',
  'USER',
  'LOGNAME',
  'SHELL',
  'TMPDIR',
  'TERM',
  'TZ',
  'LANG',
  'NVM_DIR',
  'JAVA_HOME',
  'ANDROID_HOME',
  'ANDROID_SDK_ROOT',
  'DOTNET_ROOT',
  'GOROOT',
  ...GO_SERVERS,
  'RUSTUP_HOME',
  'PYENV_ROOT',
  'DENO_INSTALL',
  'VOLTA_HOME',
  'SDKMAN_DIR',
  'ASDF_DIR',
  'ASDF_DATA_DIR',
  'HOMEBREW_PREFIX',
  'HOMEBREW_CELLAR',
  'HOMEBREW_REPOSITORY',
  ...CERTIFICATES,
]);

/** One with a login stays out. */
const isOpenProxy = (name: string, value: string) =>
  /^(?:https?|no)_proxy$/i.test(name) && !value.includes('@');

/** The address stays: without it, Go would ask a public server. */
const withoutGoLogin = (name: string, value: string) =>
  name.startsWith('GO') ? value.replaceAll(/\/\/[^/]*@/g, '//') : value;

/**
 * Returns a command's environment, without the program's keys. `loginPath` is the search path of the
 * engineer's terminal, which a program started from the Dock doesn't have. `folders` are the variables
 * that lead tools to the commands' own folders.
 */
export function commandVariables(
  env: Env,
  loginPath: string | undefined,
  folders: Readonly<Record<string, string>>,
): Record<string, string> {
  const kept = Object.entries(env).filter(
    (entry): entry is [string, string] =>
      entry[1] !== undefined &&
      (ENV_ALLOW.has(entry[0]) || entry[0].startsWith('LC_') || isOpenProxy(entry[0], entry[1])),
  );
  return {
    ...Object.fromEntries(kept.map(([name, value]) => [name, withoutGoLogin(name, value)])),
    ...(loginPath && { PATH: loginPath }),
    ...folders,
    // The tool's own error says what to do, unlike a bare permission error.
    PIP_REQUIRE_VIRTUALENV: '1',
    // An editor that ends at once. Git asks for it last, so any that a command names itself is used.
    EDITOR: 'true',
  };
}
