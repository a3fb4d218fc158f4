import { randomUUID } from 'node:crypto';

import { escapeHtml } from '../../shared/html.ts';

/** The background of the web app and the program's own dialogs, in the system's colour scheme. */
export const BACKGROUND = 'light-dark(#f4f6fa, #0f172a)';

/**
 * Distinguishes the windows that this program requests from those of a second one with the same
 * profile.
 */
const MARK = randomUUID();
export const isBlankPage = (url: string): boolean => url.includes(`#${MARK}-`);

/** What a window shows until its first load. The number identifies the window. */
export function blankPage(window: number, title = 'Kelvo'): string {
  const html = `<title>${escapeHtml(title)}</title>
<style>:root { color-scheme: light dark; background: ${BACKGROUND}; font-size: 0 }</style>`;
  // Until the page has been read, the window's title is the address, up to the question mark.
  return `data:text/html,?${encodeURIComponent(html)}#${MARK}-${window}`;
}

/** The blank page of a window that nobody sees. An empty page leaves its process to the next one. */
export const emptyPage = (window: number): string => `about:blank#${MARK}-${window}`;
