import type { ShellUpdater } from '../types.ts';

/** Replaces the updater, because a program that runs from its source is updated with it. */
export function createNoUpdater(): ShellUpdater {
  const refuse = () => {
    throw new Error('A program that runs from its source has no updates to install');
  };
  return {
    autoDownload: false,
    autoInstallOnAppQuit: false,
    checkForUpdates: async () => refuse(),
    quitAndInstall: refuse,
    onDownloaded: () => undefined,
    onError: () => undefined,
    setLog: () => undefined,
  };
}
