import { join } from 'node:path';

import { asUserId, type UserId } from '../../shared/ids.ts';
import { asRecord, textField } from '../../shared/input.ts';
import { createSettingsFile, type SettingsFile } from '../../shared/settingsFile.ts';

interface PublishState {
  readonly lastUserId: UserId | null;
  /** For each user, the day whose evening bundle is at the relay, as `YYYY-MM-DD`. */
  readonly publishedBriefDates: Readonly<Record<string, string>>;
}

/** What background work remembers across restarts. Reads are answered from memory. */
export interface PublishStateStore {
  /** Returns the user for whom the page last worked, signed in or not. */
  getLastUserId(): UserId | undefined;
  noteUser(userId: UserId): void;
  getLastPublishedBriefDate(userId: UserId): string | undefined;
  /** Resolves once it is on disk, or can't be written. */
  markPublished(userId: UserId, briefDate: string): Promise<void>;
  /** Waits for all writes so far. */
  flush(): Promise<void>;
}

export async function createPublishStateStore(file: SettingsFile): Promise<PublishStateStore> {
  let state = readState(await file.load().catch(() => undefined));
  let lastWrite: Promise<void> = Promise.resolve();

  /** Changes take effect in memory immediately, whatever happens to the file. */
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
