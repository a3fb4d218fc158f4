/*
 * Opens five settings whose contents follow from a number and, when started as a script, rewrites
 * them until the process is killed. Both sides share `openSettings`: the child writes through it,
 * and `kills.ts` opens the folder again after a kill to compare `read` with `contentOf`. A number
 * enters the log after its write has completed, so a logged number must be found again unless a
 * later write replaced it.
 */
import { openSync, writeSync } from 'node:fs';

import { COST_MODES } from '../../src/data/secureStore/costModes.ts';
import { createDefaultGlossarySettings } from '../../src/data/secureStore/glossarySettings.ts';
import { createDefaultKeyStore } from '../../src/data/secureStore/keyStore.ts';
import {
  createDefaultCostModeSettings,
  createDefaultProjectIdentitySettings,
} from '../../src/data/secureStore/plainSettings.ts';
import { createDefaultProviderSettings } from '../../src/data/secureStore/providerSettings.ts';
import { PROVIDER_IDS } from '../../src/models/providerIds.ts';

/** A settings file whose content depends on the number of the write. */
interface NumberedSetting {
  /** Returns what a new start would find in the folder. */
  read(): string;
  write(number: number): Promise<unknown>;
  /** Returns what `read` should return after that write. */
  contentOf(number: number): string;
}

/**
 * Turns text into bytes and back without a key, so the parent can read what a child has stored.
 */
const secretStorage = {
  isEncryptionAvailable: () => true,
  encryptString: (text: string) => Buffer.from(text),
  decryptString: (sealed: Buffer) => sealed.toString(),
};

export async function openSettings(folder: string): Promise<Record<string, NumberedSetting>> {
  const keys = await createDefaultKeyStore(folder, secretStorage);
  const provider = await createDefaultProviderSettings(folder);
  const costMode = await createDefaultCostModeSettings(folder);
  const identity = await createDefaultProjectIdentitySettings(folder);
  const glossary = await createDefaultGlossarySettings(folder);

  // 3000 characters for a number with one digit. The number recurs throughout, so a mixture of two
  // writes equals neither of them.
  const keyOf = (number: number) => `key ${number} `.repeat(500);
  // Goes round the list of ids, so contents repeat after a full circle.
  const providerOf = (number: number) => PROVIDER_IDS[number % PROVIDER_IDS.length] ?? 'google';
  const costModeOf = (number: number) => COST_MODES[number % COST_MODES.length] ?? 'light';
  const termsOf = (number: number) =>
    Array.from({ length: 40 }, (_, index) => `term ${index} of list ${number}`);
  return {
    keys: {
      read: () => String(keys.get('claude')),
      write: (number) => keys.set('claude', keyOf(number)),
      contentOf: keyOf,
    },
    provider: {
      read: () => String(provider.get()),
      write: (number) => provider.set(providerOf(number)),
      contentOf: providerOf,
    },
    'cost mode': {
      read: () => String(costMode.get()),
      write: (number) => costMode.set(costModeOf(number)),
      contentOf: costModeOf,
    },
    identity: {
      read: () => identity.get(),
      write: (number) => identity.set(`line ${number}`),
      contentOf: (number) => `line ${number}`,
    },
    glossary: {
      read: () => glossary.get().join(),
      write: (number) => glossary.set(termsOf(number)),
      contentOf: (number) => termsOf(number).join(),
    },
  };
}

/** Writes every setting over and over until the process is killed, and records each completed write. */
async function writeUntilKilled(folder: string, log: string, first: number): Promise<void> {
  const settings = await openSettings(folder);
  // The flag `a` creates the log if needed, and later writes go to its end.
  const notes = openSync(log, 'a');
  // Sent once the settings and the log are open. The parent's countdown to the kill starts with
  // this message, so the log exists when it is read.
  process.send?.('writing');
  // The five loops take turns at their awaits, so one kill can interrupt writes to several
  // settings. This promise never fulfils.
  await Promise.all(
    Object.entries(settings).map(async ([name, setting]) => {
      for (let number = first; ; number += 1) {
        await setting.write(number);
        // Written synchronously: once the call returns, the line is with the system and survives
        // the kill, while a buffered line would be lost.
        writeSync(notes, `${name}:${number}\n`);
      }
    }),
  );
}

const [, script, folder, log, first] = process.argv;
// `kills.ts` imports this module for `openSettings` alone, and there the script's path differs, so
// nothing is written. In the bundle, both paths are the bundle's own.
if (script === import.meta.filename && folder && log) {
  await writeUntilKilled(folder, log, Number(first));
}
