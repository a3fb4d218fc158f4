import { registerRepoIpc } from '../../data/localRepoServer/channels.ts';
import { createFolderPicker } from '../../data/localRepoServer/folderPicker.ts';
import type { Repositories } from '../../data/localRepoServer/repositories.ts';
import type { AppParts } from '../appParts.ts';

export function startRepos(
  { shell, router, mainWindow }: Pick<AppParts, 'shell' | 'router' | 'mainWindow'>,
  { repoConfigService }: Repositories,
): void {
  registerRepoIpc(router, {
    repoConfigService,
    pickFolder: createFolderPicker(shell.dialog, mainWindow.current),
    version: shell.app.getVersion(),
  });
  console.log('[KELVO Desktop] Repo IPC registered (renderer repo-mgmt → service-direct)');
}
