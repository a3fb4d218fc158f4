import { join } from 'node:path';

import type { MessageBoxOptions } from 'electron';

import { errorText } from '../shared/errors.ts';
import { textField } from '../shared/input.ts';
import { createSettingsFile } from '../shared/settingsFile.ts';

/** A new version shows the text to everybody again. Any substantial change to the body needs one. */
export const DISCLOSURE_VERSION = '2026-09-20';
export const DISCLOSURE_TITLE = 'Before your first capture';
const HERE = process.platform === 'darwin' ? 'this Mac' : 'this computer';
export const DISCLOSURE_BODY = [
  `Kelvo records the audio of your meetings from ${HERE}, including everyone who speaks, and stores the recording, its transcript, and a voice profile for each speaker on this device.`,
  'Kelvo does not appear in the attendee list and does not trigger the recording banner that Teams, Zoom, or Google Meet show when their own recording is started. The other people in your meeting are not told that a capture is running.',
  'Recording laws differ by state and country, and many require the consent of everyone present. Having Kelvo installed is not permission to record. That is yours to obtain, and we recommend telling participants.',
].join('\n\n');
export const DISCLOSURE_BUTTONS = ['I understand', 'Read the full terms'] as const;

const READ_TERMS = 1;

/** Whether this user still has to see what the program captures. Nothing else depends on it. */
export interface FirstRunDisclosure {
  needsShowing(): boolean;
  /**
   * Takes effect immediately for this process, and for later ones if it could be stored. Never fails.
   */
  markShown(): Promise<void>;
}

export interface DisclosurePersistence {
  /** Returns the version that was last shown. */
  load(): Promise<string | undefined>;
  save(version: string): Promise<void>;
}

export async function createFirstRunDisclosure(
  persistence: DisclosurePersistence,
): Promise<FirstRunDisclosure> {
  let shownVersion = await persistence.load().catch(() => undefined);
  return {
    // Any other version counts as not shown, even a later one, because after a rollback the text is
    // different.
    needsShowing: () => shownVersion !== DISCLOSURE_VERSION,
    async markShown() {
      shownVersion = DISCLOSURE_VERSION;
      try {
        await persistence.save(DISCLOSURE_VERSION);
      } catch (error) {
        console.warn('[KELVO Desktop] Could not persist first-run disclosure:', errorText(error));
      }
    },
  };
}

export function fileDisclosurePersistence(path: string): DisclosurePersistence {
  const file = createSettingsFile(path);
  return {
    load: async () => textField(await file.load(), 'shownVersion'),
    save: (shownVersion) => file.save({ shownVersion }),
  };
}

export async function createDefaultFirstRunDisclosure(
  userDataFolder: string,
): Promise<FirstRunDisclosure> {
  const path = join(userDataFolder, 'kelvo-disclosure.json');
  return await createFirstRunDisclosure(fileDisclosurePersistence(path));
}

/**
 * Shows the text if necessary. Resolves when the dialog has been answered, and never rejects. If
 * anything goes wrong, it is better to show the text twice than never.
 */
export async function showFirstRunDisclosure(
  disclosure: FirstRunDisclosure,
  showMessageBox: (options: MessageBoxOptions) => Promise<{ response: number }>,
  openExternal: (url: string) => Promise<void>,
  termsUrl: string,
): Promise<void> {
  if (!disclosure.needsShowing()) return;
  let answer: number;
  try {
    const { response } = await showMessageBox({
      type: 'info',
      title: DISCLOSURE_TITLE,
      message: DISCLOSURE_TITLE,
      detail: DISCLOSURE_BODY,
      buttons: [...DISCLOSURE_BUTTONS],
      defaultId: 0,
      cancelId: 0,
      noLink: true,
    });
    answer = response;
  } catch (error) {
    console.warn('[KELVO Desktop] First-run disclosure could not be shown:', errorText(error));
    return;
  }
  await disclosure.markShown();
  if (answer !== READ_TERMS) return;
  try {
    await openExternal(termsUrl);
  } catch (error) {
    console.warn('[KELVO Desktop] Could not open the terms:', errorText(error));
  }
}
