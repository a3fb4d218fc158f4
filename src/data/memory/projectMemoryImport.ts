/*
 * Copies the project memory that the back end holds for a user into the local log, and leaves a
 * marker file in the user's folder so that later runs stop early. A run checks the marker,
 * fetches, filters the reply, appends the missing entries in one transaction, writes the marker
 * and then drains the sync. The import reaches files and network only through its ports. A failure
 * before the marker is written leaves the import open to be repeated.
 */
import { existsSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import { requestBackEnd } from '../../shared/backEnd.ts';
import type { FetchFn } from '../../shared/http.ts';
import { asMeetingId, type UserId } from '../../shared/ids.ts';
import { asRecord, isRecord, textField } from '../../shared/input.ts';
import { inTransaction } from '../../shared/sqlite.ts';
import type { LocalStore } from './localStore.ts';
import {
  isProjectMemorySection,
  PROJECT_MEMORY_RECORD_TYPE,
  projectMemoryPayload,
} from './projectMemory.ts';

interface ProjectMemoryImportPorts {
  readonly userId: UserId;
  readonly store: LocalStore;
  /**
   * Fetches the project memory that the back end has for the account. If this fails, nothing changes.
   */
  readonly fetchCloud: () => Promise<unknown>;
  /**
   * Asked before the fetch, so a completed import costs no request.
   */
  readonly alreadyMigrated: () => boolean;
  readonly markMigrated: () => Promise<void>;
}

interface ProjectMemoryImportResult {
  /** How many entries were written. */
  readonly imported: number;
  /** Whether an earlier import was already complete. */
  readonly skipped: boolean;
  /** Undefined if this import was completed. */
  readonly reason?: 'already migrated' | 'fetch failed' | 'no cloud memory';
}

/** Copies the account's project memory into the log, once. */
export async function importProjectMemory(
  ports: ProjectMemoryImportPorts,
): Promise<ProjectMemoryImportResult> {
  if (ports.alreadyMigrated()) return { imported: 0, skipped: true, reason: 'already migrated' };
  let reply: unknown;
  try {
    reply = await ports.fetchCloud();
  } catch {
    return { imported: 0, skipped: false, reason: 'fetch failed' };
  }
  const { sections } = asRecord(reply);
  // Without a sections object the import isn't marked, so a later run asks again. An empty object
  // passes and is marked with 0 entries.
  if (!isRecord(sections)) return { imported: 0, skipped: false, reason: 'no cloud memory' };
  const imported = appendMissing(ports, cloudEntries(sections));
  // Must come after the append: with the marker first, a failed append would lose entries that no
  // later run fetches.
  await ports.markMigrated();
  return { imported, skipped: false };
}

function cloudEntries(sections: Readonly<Record<string, unknown>>) {
  return Object.entries(sections).flatMap(([section, entries]) => {
    if (!isProjectMemorySection(section) || !Array.isArray(entries)) return [];
    return entries.flatMap((entry: unknown) => {
      const { content, reason } = asRecord(entry);
      if (typeof content !== 'string' || !content.trim()) return [];
      // Entries added locally get their payload from the same function, so their fields come in
      // the same order and empty ones are absent. The comparison by JSON text in appendMissing
      // depends on that.
      return projectMemoryPayload(section, {
        content,
        reason: typeof reason === 'string' ? reason : '',
        sourceMeetingId: asMeetingId(textField(entry, 'sourceMeetingId')),
      });
    });
  });
}

/**
 * Adds all or none. Existing entries aren't added again, because an earlier import may have failed to
 * mark itself as complete.
 */
function appendMissing(
  { store, userId }: ProjectMemoryImportPorts,
  payloads: readonly object[],
): number {
  return inTransaction(store.db, () => {
    // Whole payloads are compared, so an entry with known content but another reason counts as
    // missing.
    const known = new Set(
      store.readAll(PROJECT_MEMORY_RECORD_TYPE).map(({ payload }) => JSON.stringify(payload)),
    );
    const missing = payloads.filter((payload) => !known.has(JSON.stringify(payload)));
    for (const payload of missing) {
      store.append({ recordType: PROJECT_MEMORY_RECORD_TYPE, userId, payload });
    }
    return missing.length;
  });
}

interface ProjectMemoryImporterOptions {
  /** Opens the user's partition. */
  readonly forUser: (userId: UserId) => Promise<{
    readonly dir: string;
    readonly store: LocalStore;
    readonly sync: { drainAll(): Promise<unknown> };
    readonly getToken: () => Promise<string | undefined>;
  }>;
  readonly webAppUrl: string;
  readonly fetchFn?: FetchFn;
}

type ProjectMemoryImportReply =
  | { readonly ok: true; readonly imported: number; readonly skipped: boolean }
  | { readonly ok: false; readonly error: string };

const MARKER_FILE = 'migrated.json';
const FETCH_TIMEOUT_MS = 60_000;

/** Imports one user's project memory from the back end. Overlapping requests share a run. */
export function createProjectMemoryImporter(
  options: ProjectMemoryImporterOptions,
): (userId: UserId) => Promise<ProjectMemoryImportReply> {
  const running = new Map<UserId, Promise<ProjectMemoryImportReply>>();

  async function run(userId: UserId): Promise<ProjectMemoryImportReply> {
    const { dir, store, sync, getToken } = await options.forUser(userId);
    const marker = join(dir, MARKER_FILE);
    const { imported, skipped, reason } = await importProjectMemory({
      userId,
      store,
      // The token is requested only if the fetch is needed, and a failure to get it counts as a
      // failed fetch.
      fetchCloud: async () => fetchProjectMemory(options, await getToken()),
      alreadyMigrated: () => existsSync(marker),
      markMigrated: () => writeFile(marker, JSON.stringify({ at: Date.now() })),
    });
    // The other reasons are reported as success. Errors from the store or from writing the marker
    // aren't caught and reject the promise.
    if (reason === 'fetch failed') return { ok: false, error: reason };
    await sync.drainAll();
    return { ok: true, imported, skipped };
  }

  return (userId) => {
    const current = running.get(userId);
    if (current) return current;
    // Nothing is awaited between the lookup and the set below, so two calls can't both start a
    // run. The removal also happens after a failure, which lets the next call try again.
    const started = run(userId).finally(() => running.delete(userId));
    running.set(userId, started);
    return started;
  };
}

async function fetchProjectMemory(
  { webAppUrl, fetchFn = fetch }: ProjectMemoryImporterOptions,
  token: string | undefined,
): Promise<unknown> {
  const reply = await requestBackEnd(fetchFn, {
    baseUrl: webAppUrl,
    route: '/api/desktop/project-memory',
    token,
    timeoutMs: FETCH_TIMEOUT_MS,
  });
  // Thrown so that the import takes its failure path. The caller then sees "fetch failed" instead
  // of this text.
  if (!reply.ok) throw new Error(reply.error);
  return reply.json;
}
