import type { BriefingDraft } from '../../core/tools/deliveries/briefingSections.ts';
import type { MemoryDb } from '../../data/memory/database.ts';
import type { PriorInstanceContext } from '../../data/prompts/briefingPrompt.ts';
import { type BriefingCache, cacheKey } from './briefingCache.ts';
import type { BriefingEvent } from './briefingEvents.ts';

/** Makes a briefing for one meeting. Resolves to null if that fails. */
export type GenerateBriefing = (
  event: BriefingEvent,
  priorInstance: PriorInstanceContext | null,
) => Promise<BriefingDraft | null>;

/** Briefings in the making, by their keys in the cache. */
export type BriefingsInFlight = Map<string, Promise<BriefingDraft | null>>;

const ofMemories = new WeakMap<MemoryDb, BriefingsInFlight>();

/**
 * Returns a user's briefings in the making. The page and the phone may want the same one at the same
 * time, and each costs money.
 */
export function briefingsInFlight(db: MemoryDb): BriefingsInFlight {
  const known = ofMemories.get(db) ?? new Map<string, Promise<BriefingDraft | null>>();
  ofMemories.set(db, known);
  return known;
}

/**
 * Returns whether a stored briefing doesn't include the outcome of the series' last meeting yet, or
 * what the engineer has corrected about it. Both meetings may have been on the same day.
 */
export function isOutdated(kept: BriefingDraft, prior: PriorInstanceContext | null): boolean {
  const begunAt = kept.begunAt ?? kept.generatedAt;
  return [prior?.analysedAt, prior?.correctedAt].some((at) => at !== undefined && begunAt < at);
}

/**
 * Makes a briefing that is missing from the cache or outdated, and stores it there. Everybody who asks
 * in the meantime gets the same one. Resolves to null if that fails and there is no older one. Rejects
 * if the cache fails.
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
  // A briefing that doesn't know about the last meeting is better than none.
  const kept = cache.get(key);
  const generation = generate(event, prior)
    .catch(() => null)
    .then((made) => (made?.bullets ? made : (kept ?? made)));
  inflight.set(key, generation);
  const briefing = await generation;
  // No await may come between the end of a generation and its entry in the cache.
  inflight.delete(key);
  if (briefing?.bullets && briefing !== kept) {
    cache.set(key, event.seriesMasterId ? { ...briefing, begunAt } : briefing);
  }
  return briefing;
}
