import { join } from 'node:path';

import type { UserId } from '../../shared/ids.ts';
import type { TelemetrySink } from '../../shared/telemetry.ts';
import type { SignedInAccount } from '../account/signedInAccount.ts';
import { assertValidUserId } from '../account/userId.ts';
import { openOrRepairDatabase } from './damagedFile.ts';
import type { MemoryDb } from './database.ts';
import { logUnreadableMemory } from './failureLog.ts';
import { createLocalStore, type LocalStore } from './localStore.ts';
import { partitionFolder } from './partitionFolder.ts';
import { createSyncClient, type SyncClient } from './syncClient.ts';
import { createFetchTransport } from './syncTransport.ts';
import { createTranscriptStore, type TranscriptStore } from './transcriptStore.ts';

/** A user's open partition: a folder with a database, and everything that works on it. */
export interface UserMemory {
  readonly userId: UserId;
  readonly dir: string;
  readonly db: MemoryDb;
  readonly store: LocalStore;
  readonly transcripts: TranscriptStore;
  readonly sync: SyncClient;
  /**
   * Returns the back end's token if it belongs to this user. No other token may be used to fetch or
   * send their data.
   */
  readonly getToken: () => Promise<string | undefined>;
  /** Stops the regular sync. */
  readonly stopSync: () => void;
}

export interface MemoryManager {
  /**
   * Returns the user's partition, which is opened by the first call and then kept. Throws immediately,
   * not through the promise, for an id that no user can have.
   */
  forUser(userId: UserId): Promise<UserMemory>;
  /** Stops every regular sync and forgets the partitions. Their databases stay open. */
  stopAll(): void;
  /**
   * Stops like `stopAll` when the program ends, and also closes the databases, after which everything
   * is in their single files.
   */
  closeAll(): void;
}

interface MemoryManagerOptions {
  readonly userDataDir: string;
  readonly webAppUrl: string;
  readonly account: Pick<SignedInAccount, 'tokenFor'>;
  readonly telemetry?: TelemetrySink | undefined;
  /** Epoch milliseconds. */
  readonly now?: () => number;
}

export function createMemoryManager(options: MemoryManagerOptions): MemoryManager {
  const { userDataDir, webAppUrl, account, telemetry, now = Date.now } = options;
  const partitions = new Map<UserId, UserMemory>();

  function open(userId: UserId): UserMemory {
    const memoryDir = join(userDataDir, 'memory');
    const dir = partitionFolder(memoryDir, userId);
    const db = openOrRepairDatabase(join(dir, 'store.db'));
    const store = createLocalStore(db, { now });
    const getToken = () => account.tokenFor(userId);
    const sync = createSyncClient({
      store,
      transport: createFetchTransport({ webAppUrl, getToken }),
      onTrace: (trace) => void telemetry?.emit({ kind: 'memory_sync', userId, ...trace }),
    });
    const transcripts = createTranscriptStore(db);
    return { userId, dir, db, store, transcripts, sync, getToken, stopSync: sync.start() };
  }

  async function partitionOf(userId: UserId): Promise<UserMemory> {
    let partition = partitions.get(userId);
    if (!partition) {
      try {
        partition = open(userId);
      } catch (error) {
        // The failed partition isn't kept, so the next call tries again.
        logUnreadableMemory(error);
        throw error;
      }
      partitions.set(userId, partition);
    }
    return partition;
  }

  function stopAll(): void {
    for (const partition of partitions.values()) partition.stopSync();
    partitions.clear();
  }

  return {
    forUser(userId) {
      assertValidUserId(userId);
      return partitionOf(userId);
    },
    stopAll,
    closeAll() {
      const open = [...partitions.values()];
      stopAll();
      for (const { db } of open) {
        try {
          db.close();
        } catch (error) {
          logUnreadableMemory(error);
        }
      }
    },
  };
}
