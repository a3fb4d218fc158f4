import { join } from 'node:path';

import { replaceFile } from '../../../shared/settingsFile.ts';
import { shellWord } from '../../../shared/shellWord.ts';
import { NATIVE_HOST_FLAG } from '../nativeHostLaunch.ts';
import { SOCKET_VARIABLE } from './hostProcess.ts';

const NATIVE_HOST_NAME = 'com.kelvo.browse';

/**
 * The ids of the extension: as developers load it, and as it comes from the store. No other extension
 * may start the host. The store assigns the second id when the extension is first published, and it has
 * to be entered here then.
 */
export const KELVO_EXTENSION_IDS = [
  'mnfkcafcglhilkakmbacmnbfhoplinil',
  'gjmmfokjnfilamokhjdnkpdhflmjbekg',
] as const;

/**
 * Returns the command that the browser runs. An unpackaged program is started by a runtime, which needs
 * the program's folder.
 */
export function nativeHostCommand(app: {
  readonly packaged: boolean;
  readonly execPath: string;
  readonly appPath: string;
}): string[] {
  return [app.execPath, ...(app.packaged ? [] : [app.appPath]), NATIVE_HOST_FLAG];
}

interface NativeHostInstallation {
  readonly launcherDir: string;
  readonly command: readonly string[];
  readonly socketPath: string;
  /** Additional variables for the host's environment. */
  readonly env?: Readonly<Record<string, string>> | undefined;
  /** Where the browser keeps its profiles. */
  readonly chromeUserDataDir: string;
}

/**
 * Writes the host's launcher, and registers it with the browser. Only this user can read either file.
 */
export async function installNativeHost({
  launcherDir,
  command,
  socketPath,
  env = {},
  chromeUserDataDir,
}: NativeHostInstallation): Promise<{ manifestPath: string; launcherPath: string }> {
  const launcherPath = join(launcherDir, 'kelvo-native-host');
  const variables = Object.entries({ [SOCKET_VARIABLE]: socketPath, ...env });
  const launcher = [
    '#!/bin/sh',
    '# Kelvo native-messaging host launcher (generated; do not edit)',
    ...variables.flatMap(([name, value]) => [`${name}=${shellWord(value)}`, `export ${name}`]),
    `exec ${command.map(shellWord).join(' ')} "$@"`,
  ];
  await replaceFile(launcherPath, `${launcher.join('\n')}\n`, 0o700);

  const manifestPath = join(chromeUserDataDir, 'NativeMessagingHosts', `${NATIVE_HOST_NAME}.json`);
  const manifest = {
    name: NATIVE_HOST_NAME,
    description: 'Kelvo desktop bridge',
    path: launcherPath,
    type: 'stdio',
    allowed_origins: KELVO_EXTENSION_IDS.map((id) => `chrome-extension://${id}/`),
  };
  await replaceFile(manifestPath, `${JSON.stringify(manifest, null, 2)}\n`);
  return { manifestPath, launcherPath };
}
