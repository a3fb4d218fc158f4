/** The environment of commands. */
import type { Env } from '../../../shared/env.ts';
import { settingVariables } from '../git/gitSetting.ts';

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
  'GOROOT',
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
]);

/**
 * Keeps git from pushing if the command is worded in some other way. Git reads these settings before it
 * looks for an address, and fails if their value is neither yes nor no. The second one is for `git
 * send-pack`, which doesn't need `push`.
 */
export const PUSH_BREAKERS = {
  followTags: 'Kelvo never pushes',
  gpgSign: 'Kelvo never pushes',
};

/** Git's settings in every repository that a command uses. Variables override every file. */
export const GIT_ENV = settingVariables(
  Object.entries({
    'push.followTags': PUSH_BREAKERS.followTags,
    'push.gpgSign': PUSH_BREAKERS.gpgSign,
    // Commands can't read the engineer's keys.
    'commit.gpgSign': 'false',
    'tag.gpgSign': 'false',
    'tag.forceSignAnnotated': 'false',
    'merge.verifySignatures': 'false',
    'log.showSignature': 'false',
  }).map(([key, value]) => ({ key, value })),
);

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
      entry[1] !== undefined && (ENV_ALLOW.has(entry[0]) || entry[0].startsWith('LC_')),
  );
  return {
    ...Object.fromEntries(kept),
    ...(loginPath && { PATH: loginPath }),
    ...folders,
    // The tool's own error says what to do, unlike a bare permission error.
    PIP_REQUIRE_VIRTUALENV: '1',
    // An editor that ends at once. Git asks for it last, so any that a command names itself is used.
    EDITOR: 'true',
    ...GIT_ENV,
  };
}
