import type { ShellDialog, ShellWindow } from '../../shell/types.ts';

/** Asks the engineer for a folder. Resolves to undefined if they cancel. */
export type FolderPicker = () => Promise<string | undefined>;

export function createFolderPicker(
  dialog: Pick<ShellDialog, 'showOpenDialog'>,
  parent: () => ShellWindow | undefined,
): FolderPicker {
  return async () => {
    const { canceled, filePaths } = await dialog.showOpenDialog(parent(), {
      title: 'Select Git Repository',
      message: 'Select a local git repository to add to KELVO',
      properties: ['openDirectory'],
    });
    return canceled ? undefined : filePaths[0];
  };
}
