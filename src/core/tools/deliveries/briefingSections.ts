import { isRecord, textsOf } from '../../../shared/input.ts';

/** The briefing tool's input fields, in the order of their headings. */
export const BRIEFING_SECTION_KEYS = [
  'context',
  'recentActivity',
  'keyItems',
  'openThreads',
  'headsUp',
] as const;

/** The titles under which a briefing's lists are shown, by position. */
export const BRIEFING_SECTION_HEADINGS = [
  'Context',
  'Recent activity',
  'Key items',
  'Open threads',
  'Heads up',
] as const;

/** One generated briefing, as the page gets it and as it is kept. */
export interface BriefingDraft {
  /** Five lists, one for each heading, of which any may be empty; null when the model gave nothing. */
  readonly bullets: readonly (readonly string[])[] | null;
  /** ISO 8601 in UTC with milliseconds. */
  readonly generatedAt: string;
  /** Of a kept one of a series: when its making began. What was written up later isn't in it. */
  readonly begunAt?: string;
}

const MAX_BULLETS = 3;

/**
 * Five lists of at most three bullets from the briefing tool's input; null when nothing in it can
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
