/*
 * Creates the first-run disclosure for the user data folder and logs whether it is still owed;
 * showing it is left to the caller.
 */
import {
  createDefaultFirstRunDisclosure,
  type FirstRunDisclosure,
} from '../../window/firstRunDisclosure.ts';
import type { AppParts } from '../appParts.ts';

export async function startDisclosure({ userDataFolder }: AppParts): Promise<FirstRunDisclosure> {
  const disclosure = await createDefaultFirstRunDisclosure(userDataFolder);
  console.log(`[KELVO Desktop] First-run disclosure ready (owed: ${disclosure.needsShowing()})`);
  return disclosure;
}
