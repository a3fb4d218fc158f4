/*
 * Builds the description from which the answering model learns when to call the browse tool and
 * how to word its question. Only the list of allowed sites depends on the settings.
 */
import type { BrowseSettings } from './browseSettings.ts';

/**
 * Returns what the answering model reads about the tool, including the sites that are already allowed.
 */
export function browseToolDescription({ allowedHosts }: BrowseSettings): string {
  // An empty list joins to an empty string, which then reads “none yet”. The text is a snapshot,
  // so a site that is allowed later appears only when it is built again.
  return [
    "Open, read or check any web page in the user's own Chrome, read-only: news and public pages, or the web apps they are signed into (analytics, CRM, tickets, dashboards). It sees the user's open tabs and starts from there.",
    `Sites the user already allowed: ${allowedHosts.join(', ') || 'none yet'}. Any other site asks the user for an OK on their desktop first.`,
    'Use it when the user asks you to open or read a page, or when the answer lives in a web app they are signed into. Pass `url` if you know the page; for a general web search, pass https://duckduckgo.com/?q=<search terms>.',
    'It takes 1–4 minutes, so ask ONE precise question per call, self-contained, with dates resolved (e.g. "sessions for 14–20 September 2026 vs 7–13 September 2026").',
    'It cannot change anything. It returns ANSWER / SOURCE / CONFIDENCE; say the source when you use it.',
  ].join(' ');
}
