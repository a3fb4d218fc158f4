import { shortenText } from '../../../shared/text.ts';

const MAX_TITLE_CHARS = 60;

/** Returns the text's first words as a name for a folder and a branch. */
export function slugOf(text: string): string {
  const words = text
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, ' ')
    .trim()
    .split(' ');
  const slug = words.slice(0, 6).join('-').slice(0, 40).replace(/-+$/, '');
  return slug || 'scratch';
}

/**
 * Returns the name that a session's folder gets unless it is taken. A key from outside must not lead
 * elsewhere.
 */
export function baseNameOf(ticketKey: string | null, request: string): string {
  const key = ticketKey?.toLowerCase() ?? '';
  return /^[a-z0-9_-]+$/.test(key) ? key : slugOf(ticketKey ?? request);
}

export function titleOf(ticketSummary: string, request: string): string {
  const title = (ticketSummary.trim() || request).trim().replace(/\s+/g, ' ');
  return shortenText(title, MAX_TITLE_CHARS);
}
