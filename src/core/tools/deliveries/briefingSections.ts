import { isRecord, textsOf } from '../../../shared/input.ts';

/** The input fields of the briefing tool, in the order of their headings. */
export const BRIEFING_SECTION_KEYS = [
  'context',
  'recentActivity',
  'keyItems',
  'openThreads',
  'headsUp',
] as const;

/** The titles above a briefing's lists, by position. */
export const BRIEFING_SECTION_HEADINGS = [
  'Context',
  'Recent activity',
  'Key items',
  'Open threads',
  'Heads up',
] as const;

/** A generated briefing, as sent to the page and as stored. */
export interface BriefingDraft {
  /** Five lists, one per heading, any of which may be empty. Null if the model returned nothing. */
  readonly bullets: readonly (readonly string[])[] | null;
  /** ISO 8601 in UTC with milliseconds. */
  readonly generatedAt: string;
  /**
   * Set on a stored briefing of a series: when the work on it started. It doesn't include anything
   * written up later.
   */
  readonly begunAt?: string;
  /** Set on a stored briefing: the invitation's title on which it is based. */
  readonly title?: string;
  /** Set on a stored briefing: identifies the invitation's text on which it is based. */
  readonly textHash?: string;
  /** Set on a stored briefing: the work tools that were connected. */
  readonly workTools?: readonly string[];
}

const MAX_BULLETS = 3;

/**
 * Returns five lists of at most three bullets from the briefing tool's input. Null if nothing in it can
 * be shown, which means that there is no briefing.
 */
export function normalizeBriefingSections(input: unknown): string[][] | null {
  if (!isRecord(input)) return null;
  const sections = BRIEFING_SECTION_KEYS.map((key) => bulletsOf(input[key]));
  return sections.some((bullets) => bullets.length > 0) ? sections : null;
}

function bulletsOf(value: unknown): string[] {
  return textsOf(value)
    .map((bullet) => bullet.trim())
    .filter((bullet) => bullet !== '')
    .slice(0, MAX_BULLETS);
}
