import { maskSecrets } from '../../../shared/maskSecrets.ts';
import { shortenText } from '../../../shared/text.ts';

const MAX_TITLE_CHARS = 60;

/** Returns the text's first words, but no key, as a name for a folder and a branch. */
export function slugOf(text: string): string {
  const words = maskSecrets(text)
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, ' ')
    .trim()
    .split(' ');
  const slug = words
    .slice(0, 6)
    .join('-')
    .slice(0, 40)
    .replace(/(?<!-)-+$/, '');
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

/** The title is logged, and a new project's first commit has it too, so it never contains a key. */
export function titleOf(ticketSummary: string, request: string): string {
  const title = maskSecrets(ticketSummary.trim() || request)
    .trim()
    .replace(/\s+/g, ' ');
  return shortenText(title, MAX_TITLE_CHARS);
}
