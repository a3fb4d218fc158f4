import { join } from 'node:path';

import type { MessageBoxOptions } from 'electron';

import { errorText } from '../shared/errors.ts';
import { textField } from '../shared/input.ts';
import { createSettingsFile } from '../shared/settingsFile.ts';

/** A new version shows the text again to everybody: any change of substance to the body needs one. */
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

/** Whether this user still has to be told what the program captures. It gates nothing. */
export interface FirstRunDisclosure {
  needsShowing(): boolean;
  /** Holds for this process at once, for later ones when it could be stored. Never fails. */
  markShown(): Promise<void>;
}

export interface DisclosurePersistence {
  /** The version last shown. */
  load(): Promise<string | undefined>;
  save(version: string): Promise<void>;
}

export async function createFirstRunDisclosure(
  persistence: DisclosurePersistence,
): Promise<FirstRunDisclosure> {
  let shownVersion = await persistence.load().catch(() => undefined);
  return {
    // Any other version is owed, a later one too: after a rollback its text isn't this one.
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
 * Shows the text when it is owed; done once the dialog was answered. Whatever fails, the text is
 * rather shown once more than never. Never fails itself.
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
