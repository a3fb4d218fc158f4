import type { BriefingDraft } from '../../core/tools/deliveries/briefingSections.ts';
import type { MemoryDb } from '../../data/memory/database.ts';
import type { UserId } from '../../shared/ids.ts';
import { parseJson } from '../../shared/input.ts';
import { prepared } from '../../shared/sqlite.ts';

const TWELVE_HOURS_MS = 12 * 60 * 60 * 1000;

/**
 * Briefings that have already been made. Each is kept for half a day, and until half a day after its
 * meeting has started: those of the next working day are made in the evening.
 */
export interface BriefingCache {
  /** Also returns null for a briefing that is too old, and forgets it. */
  get(key: string): BriefingDraft | null;
  /** Throws if the disk is full. */
  set(key: string, draft: BriefingDraft, scheduledAt: string): void;
}

/**
 * Every part of the program finds a meeting's briefing under this key. A meeting that has been moved to
 * another time has no briefing.
 */
export function cacheKey(event: { readonly id: string; readonly scheduledAt: string }): string {
  return `${event.id}::${event.scheduledAt}`;
}

function expiryOf(scheduledAt: string, ttlMs: number, now: number): number {
  return Math.max(now, Date.parse(scheduledAt) || 0) + ttlMs;
}

export function createInMemoryBriefingCache(
  ttlMs = TWELVE_HOURS_MS,
  now: () => number = Date.now,
): BriefingCache {
  const entries = new Map<string, { readonly draft: BriefingDraft; readonly expiresAt: number }>();
  return {
    get(key) {
      const entry = entries.get(key);
      if (entry && entry.expiresAt >= now()) return entry.draft;
      entries.delete(key);
      return null;
    },
    set(key, draft, scheduledAt) {
      entries.set(key, { draft, expiresAt: expiryOf(scheduledAt, ttlMs, now()) });
    },
  };
}

/** Keeps a user's briefings in that user's memory, so that they survive a restart. */
export function createSQLiteBriefingCache({
  userId,
  db,
  ttlMs = TWELVE_HOURS_MS,
  now = Date.now,
}: {
  readonly userId: UserId;
  readonly db: MemoryDb;
  readonly ttlMs?: number;
  readonly now?: () => number;
}): BriefingCache {
  return {
    get(key) {
      const row = prepared<[UserId, string], { draft: string; expiresAt: number }>(
        db,
        'SELECT draft, expires_at AS expiresAt FROM briefing_cache WHERE user_id = ? AND key = ?',
      ).get(userId, key);
      if (!row) return null;
      if (row.expiresAt >= now())
        return (parseJson(row.draft) as BriefingDraft | undefined) ?? null;
      try {
        prepared<[UserId, string]>(
          db,
          'DELETE FROM briefing_cache WHERE user_id = ? AND key = ?',
        ).run(userId, key);
      } catch {
        // If the disk is full, the old briefing stays, but it no longer counts.
      }
      return null;
    },
    set(key, draft, scheduledAt) {
      prepared<[string, string, string, number]>(
        db,
        `INSERT INTO briefing_cache (user_id, key, draft, expires_at) VALUES (?, ?, ?, ?)
         ON CONFLICT (user_id, key) DO UPDATE
           SET draft = excluded.draft, expires_at = excluded.expires_at`,
      ).run(userId, key, JSON.stringify(draft), expiryOf(scheduledAt, ttlMs, now()));
    },
  };
}
