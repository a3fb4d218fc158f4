import { errorText } from '../shared/errors.ts';
import { shortenText } from '../shared/text.ts';
import type { DesktopShell, ShellWindow } from '../shell/types.ts';

const COPY = 0;
const CLOSE = 1;
/** A longer address would make the dialog taller than the screen. It is still copied completely. */
const SHOWN_LENGTH = 600;

/**
 * Returns the shell's `openExternal`, which also tells the user if nothing opens a link, and offers its
 * address. It still rejects, without waiting for the user.
 */
export function openOrOfferAddress(
  shell: Pick<DesktopShell, 'openExternal' | 'dialog' | 'copyText'>,
  mainWindow: () => ShellWindow | undefined,
): DesktopShell['openExternal'] {
  async function offer(url: string): Promise<void> {
    const { response } = await shell.dialog.showMessageBox(mainWindow(), {
      type: 'warning',
      message: 'Kelvo couldn’t open this link.',
      detail: `Copy its address to open it yourself:\n\n${shortenText(url, SHOWN_LENGTH)}`,
      buttons: ['Copy the address', 'Close'],
      defaultId: COPY,
      cancelId: CLOSE,
    });
    if (response === COPY) await shell.copyText(url);
  }
  return async (url) => {
    try {
      await shell.openExternal(url);
    } catch (error) {
      offer(url).catch((failure: unknown) =>
        console.warn('[KELVO Desktop] Could not offer a link:', errorText(failure)),
      );
      throw error;
    }
  };
}
