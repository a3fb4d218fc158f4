import type { BriefingDraft } from '../../core/tools/deliveries/briefingSections.ts';
import type { MemoryDb } from '../../data/memory/database.ts';
import type { PriorInstanceContext } from '../../data/prompts/briefingPrompt.ts';
import { type BriefingCache, cacheKey } from './briefingCache.ts';
import type { BriefingEvent } from './briefingEvents.ts';

/** Makes one meeting's briefing; null when that failed. */
export type GenerateBriefing = (
  event: BriefingEvent,
  priorInstance: PriorInstanceContext | null,
) => Promise<BriefingDraft | null>;

/** Briefings that are being made, by their keys in the cache. */
export type BriefingsInFlight = Map<string, Promise<BriefingDraft | null>>;

const ofMemories = new WeakMap<MemoryDb, BriefingsInFlight>();

/** One user's: page and phone may want the same briefing at the same time, and each costs. */
export function briefingsInFlight(db: MemoryDb): BriefingsInFlight {
  const known = ofMemories.get(db) ?? new Map<string, Promise<BriefingDraft | null>>();
  ofMemories.set(db, known);
  return known;
}

/**
 * Whether a kept briefing doesn't know yet what the last meeting of the series came to, or what the
 * engineer put right of it. Both may have been on the same day.
 */
export function isOutdated(kept: BriefingDraft, prior: PriorInstanceContext | null): boolean {
  const begunAt = kept.begunAt ?? kept.generatedAt;
  return [prior?.analysedAt, prior?.correctedAt].some((at) => at !== undefined && begunAt < at);
}

/**
 * Makes a briefing that the cache lacks, or has outdated, and keeps it there, once for all who want it
 * meanwhile. Null when that failed and there is no older one; rejects when the cache does.
 */
export async function makeBriefing(
  event: BriefingEvent,
  prior: PriorInstanceContext | null,
  {
    generate,
    cache,
    inflight,
  }: {
    readonly generate: GenerateBriefing;
    readonly cache: BriefingCache;
    readonly inflight: BriefingsInFlight;
  },
): Promise<BriefingDraft | null> {
  const key = cacheKey(event);
  const running = inflight.get(key);
  if (running) return await running;
  const begunAt = new Date().toISOString();
  // One that doesn't know the last meeting yet is better than none.
  const kept = cache.get(key);
  const generation = generate(event, prior)
    .catch(() => null)
    .then((made) => (made?.bullets ? made : (kept ?? made)));
  inflight.set(key, generation);
  const briefing = await generation;
  // Nothing waits between the end of a generation and its place in the cache.
  inflight.delete(key);
  if (briefing?.bullets && briefing !== kept) {
    cache.set(key, event.seriesMasterId ? { ...briefing, begunAt } : briefing);
  }
  return briefing;
}
