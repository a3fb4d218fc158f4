import { join } from 'node:path';

import { asUserId, type UserId } from '../../shared/ids.ts';
import { asRecord, textField } from '../../shared/input.ts';
import { createSettingsFile, type SettingsFile } from '../../shared/settingsFile.ts';

interface PublishState {
  readonly lastUserId: UserId | null;
  /** By user: the day whose evening bundle is at the relay, `YYYY-MM-DD`. */
  readonly publishedBriefDates: Readonly<Record<string, string>>;
}

/** What background work remembers over a restart. Reads are answered from memory. */
export interface PublishStateStore {
  /** The user for whom the page worked last, signed in or not. */
  getLastUserId(): UserId | undefined;
  noteUser(userId: UserId): void;
  getLastPublishedBriefDate(userId: UserId): string | undefined;
  /** Done once it is on the disk, or can't be. */
  markPublished(userId: UserId, briefDate: string): Promise<void>;
  /** Waits for every write so far. */
  flush(): Promise<void>;
}

export async function createPublishStateStore(file: SettingsFile): Promise<PublishStateStore> {
  let state = readState(await file.load().catch(() => undefined));
  let lastWrite: Promise<void> = Promise.resolve();

  /** In memory it holds at once, whatever becomes of the file. */
  const change = (next: PublishState): Promise<void> => {
    state = next;
    lastWrite = file.save(state).catch(() => undefined);
    return lastWrite;
  };

  return {
    getLastUserId: () => state.lastUserId ?? undefined,
    noteUser(userId) {
      if (userId && userId !== state.lastUserId) void change({ ...state, lastUserId: userId });
    },
    getLastPublishedBriefDate: (userId) =>
      Object.hasOwn(state.publishedBriefDates, userId)
        ? state.publishedBriefDates[userId]
        : undefined,
    markPublished: (userId, briefDate) =>
      change({
        ...state,
        publishedBriefDates: { ...state.publishedBriefDates, [userId]: briefDate },
      }),
    flush: () => lastWrite,
  };
}

export async function createDefaultPublishStateStore(
  userDataFolder: string,
): Promise<PublishStateStore> {
  const path = join(userDataFolder, 'kelvo-mobile-publish.json');
  return await createPublishStateStore(createSettingsFile(path));
}

function readState(stored: unknown): PublishState {
  const dates = Object.entries(asRecord(asRecord(stored)['publishedBriefDates'])).filter(
    (entry): entry is [string, string] => typeof entry[1] === 'string',
  );
  return {
    lastUserId: asUserId(textField(stored, 'lastUserId')) || null,
    publishedBriefDates: Object.fromEntries(dates),
  };
}
