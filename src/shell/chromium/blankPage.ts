import { randomUUID } from 'node:crypto';

import { escapeHtml } from '../../shared/html.ts';

/** Behind the web app and the program's own dialogs, in the system's scheme. */
export const GROUND = 'light-dark(#f4f6fa, #0f172a)';

/** Tells the windows that this program asks for from those of a second one on the same profile. */
const MARK = randomUUID();
export const isBlankPage = (url: string): boolean => url.includes(`#${MARK}-`);

/** What a window shows until its first load; the number tells the windows apart. */
export function blankPage(window: number, title = 'Kelvo'): string {
  const html = `<title>${escapeHtml(title)}</title>
<style>:root { color-scheme: light dark; background: ${GROUND}; font-size: 0 }</style>`;
  // Until it is read, the window is named after the address, as far as the question mark.
  return `data:text/html,?${encodeURIComponent(html)}#${MARK}-${window}`;
}

/** The same for a window that nobody sees: an empty page leaves its process to the next one. */
export const emptyPage = (window: number): string => `about:blank#${MARK}-${window}`;
