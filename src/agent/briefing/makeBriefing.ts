import { createHash } from 'node:crypto';

import type { BriefingDraft } from '../../core/tools/deliveries/briefingSections.ts';
import type { MemoryDb } from '../../data/memory/database.ts';
import { PREVIEW_MAX_CHARS } from '../../data/outlookBridge/calendarEvent.ts';
import type { PriorInstanceContext } from '../../data/prompts/briefingPrompt.ts';
import { cutText } from '../../shared/text.ts';
import { type BriefingCache, cacheKey } from './briefingCache.ts';
import type { BriefingEvent } from './briefingEvents.ts';

export interface GenerateBriefing {
  /** Makes a briefing for one meeting. Resolves to null if that fails. */
  (event: BriefingEvent, priorInstance: PriorInstanceContext | null): Promise<BriefingDraft | null>;
  /** The connected work tools, in which it can look. */
  readonly workTools?: readonly string[];
}

/** The latest attempt at a briefing: in progress, failed, or not stored because the disk is full. */
interface Attempt {
  readonly begunAt: string;
  readonly result: Promise<BriefingDraft | null>;
  /** Undefined until it is over. */
  hasFailed?: boolean;
}

/** Attempts whose briefings aren't in the cache, by their keys there. */
export type BriefingAttempts = Map<string, Attempt>;

const ofMemories = new WeakMap<MemoryDb, BriefingAttempts>();

/**
 * Returns a user's attempts. The page and the phone may want the same briefing at the same time, and
 * each costs money.
 */
export function briefingAttempts(db: MemoryDb): BriefingAttempts {
  const known = ofMemories.get(db) ?? new Map<string, Attempt>();
  ofMemories.set(db, known);
  return known;
}

type Invitation = Pick<BriefingEvent, 'title' | 'calendarNotes'>;

/** How much of a text is compared if it has arrived cut, because its digits decide where. */
const COMPARED_CHARS = 300;

/** Each line with a time or a date. */
const TIMED_LINES =
  /^.*(?:\b\d{1,2}[:./-]\d\d|\s20\d\d\b|\d\s?(?:[ap]m|h|uhr|時)(?!\p{L})|\d{8}).*$/gimu;
/** Not those of a ticket, such as ORD-412. */
const TIME_DIGITS = /(?<!\p{L}-\d{0,9}|#\d{0,9})\d(?:\s?[ap]m\b)?/giu;

/**
 * In lines with a time, digits, AM and PM don't count, because calendars write when they were last
 * synchronised into the text. The page gets each briefing as it is stored, but never the text itself.
 */
function hashOf({ calendarNotes = '' }: Invitation): string {
  const text = calendarNotes.replaceAll(TIMED_LINES, (line) => line.replaceAll(TIME_DIGITS, ''));
  // An emoji isn't cut in half, but left out.
  const isCut = calendarNotes.length >= PREVIEW_MAX_CHARS - 1;
  const compared = isCut ? cutText(text, COMPARED_CHARS) : text;
  return createHash('sha256').update(compared).digest('hex');
}

/**
 * Returns whether a stored briefing is based on another title or text of the invitation, was made before
 * a work tool was connected, or doesn't include the outcome of the series' last meeting yet, or what the
 * engineer has corrected about it. Both meetings may have been on the same day.
 */
export function isOutdated(
  kept: BriefingDraft,
  event: Invitation,
  prior: PriorInstanceContext | null,
  { workTools = [] }: Pick<GenerateBriefing, 'workTools'> = {},
): boolean {
  const hash = hashOf(event);
  const { title = event.title, textHash = hash, workTools: known = workTools } = kept;
  return (
    title !== event.title ||
    // Sometimes the text can't be read.
    (event.calendarNotes !== undefined && textHash !== hash) ||
    workTools.some((tool) => !known.includes(tool)) ||
    hasChangedSince(kept.begunAt ?? kept.generatedAt, prior)
  );
}

function hasChangedSince(time: string, prior: PriorInstanceContext | null): boolean {
  return [prior?.analysedAt, prior?.correctedAt].some((at) => at !== undefined && time < at);
}

/**
 * Makes a briefing that is missing from the cache or outdated, and stores it there. Everybody who asks
 * in the meantime gets the same one. Resolves to null if that fails and there is no older one. Rejects
 * if the cache can't be read.
 */
export async function makeBriefing(
  event: BriefingEvent,
  prior: PriorInstanceContext | null,
  {
    generate,
    cache,
    attempts,
    exceptFailed = false,
    onUnstored = () => undefined,
  }: {
    readonly generate: GenerateBriefing;
    readonly cache: BriefingCache;
    readonly attempts: BriefingAttempts;
    /** Leaves out a briefing whose last attempt failed, unless there is news about the last meeting. */
    readonly exceptFailed?: boolean | undefined;
    /** Called if the disk is full. The briefing was paid for, so it is kept in memory. */
    readonly onUnstored?: (failure: unknown) => void;
  },
): Promise<BriefingDraft | null> {
  const key = cacheKey(event);
  const last = attempts.get(key);
  if (last && isEnough(last, prior, exceptFailed)) return await last.result;
  const begunAt = new Date().toISOString();
  // A briefing that doesn't know about the last meeting is better than none.
  const kept = cache.get(key);
  const result = generate(event, prior)
    .catch(() => null)
    .then((made) => (made?.bullets ? made : (kept ?? made)));
  const attempt: Attempt = { begunAt, result };
  attempts.set(key, attempt);
  const briefing = await result;
  // No await may come between the end of an attempt and its entry in the cache.
  attempt.hasFailed = !briefing?.bullets || briefing === kept;
  if (briefing && !attempt.hasFailed) {
    try {
      const { workTools } = generate;
      const basis = {
        title: event.title,
        textHash: hashOf(event),
        ...(workTools && { workTools }),
      };
      const stored = { ...briefing, ...basis, ...(event.seriesMasterId && { begunAt }) };
      cache.set(key, stored, event.scheduledAt);
      attempts.delete(key);
    } catch (failure) {
      onUnstored(failure);
    }
  }
  return briefing;
}

/** Returns whether the attempt's result is used instead of paying for another. */
function isEnough(
  { begunAt, hasFailed }: Attempt,
  prior: PriorInstanceContext | null,
  exceptFailed: boolean,
): boolean {
  if (hasFailed === undefined) return true;
  return (exceptFailed || !hasFailed) && !hasChangedSince(begunAt, prior);
}
