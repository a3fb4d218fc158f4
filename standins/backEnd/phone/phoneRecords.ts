import { asRecord, type UnknownRecord } from '../../../src/shared/input.ts';
import { createSettingsFile } from '../../../src/shared/settingsFile.ts';
import type { CodingRow } from './codingRows.ts';
import type { MailboxRow } from './mailbox.ts';

/** What the back end stores for phones, by user. */
export interface PhoneRecords {
  /** The user of each phone's token. */
  readonly phones: Map<string, string>;
  readonly bundles: Map<string, UnknownRecord>;
  readonly mailbox: Map<string, MailboxRow[]>;
  readonly coding: Map<string, CodingRow[]>;
  /** Never rejects. On a full disk, everything works until the program ends. */
  save(): Promise<void>;
}

/** How many of each user's newest rows survive a restart. */
const MAX_KEPT = 500;

/** Without a path, nothing is stored. */
export async function loadPhoneRecords(path: string | undefined): Promise<PhoneRecords> {
  const file = path === undefined ? undefined : createSettingsFile(path);
  const stored = asRecord(await file?.load());
  const mapOf = <Value>(name: keyof PhoneRecords): Map<string, Value> =>
    new Map(Object.entries(asRecord(stored[name]))) as Map<string, Value>;
  const records: PhoneRecords = {
    phones: mapOf('phones'),
    bundles: mapOf('bundles'),
    mailbox: mapOf('mailbox'),
    coding: mapOf('coding'),
    async save() {
      const newest = (rows: ReadonlyMap<string, readonly unknown[]>): UnknownRecord =>
        Object.fromEntries([...rows].map(([userId, all]) => [userId, all.slice(-MAX_KEPT)]));
      const { phones, bundles, mailbox, coding } = records;
      await file
        ?.save({
          phones: Object.fromEntries(phones),
          bundles: Object.fromEntries(bundles),
          mailbox: newest(mailbox),
          coding: newest(coding),
        })
        .catch(() => undefined);
    },
  };
  return records;
}
