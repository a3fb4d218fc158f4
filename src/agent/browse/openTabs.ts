import { hostAllowed } from './allowedHosts.ts';
import type { OpenTab } from './extension/extensionRun.ts';
import type { OfferedTab } from './loop/browsePrompt.ts';
import { hostOf, isBlockedHost } from './sites.ts';

/**
 * Returns the engineer's tabs as the model may see them. For sites that aren't allowed, that is only
 * the site, because paths and titles can contain personal data.
 */
export function offeredTabs(
  tabs: readonly OpenTab[],
  allowedHosts: readonly string[],
): OfferedTab[] {
  const offered = new Map<string, OfferedTab>();
  for (const { url, title, kelvo } of tabs) {
    const host = hostOf(url);
    if (host === undefined || isBlockedHost(host)) continue;
    const { origin, pathname } = new URL(url);
    const isKnown = kelvo || hostAllowed(url, allowedHosts);
    const tab = {
      url: isKnown ? origin + pathname : `${origin}/`,
      title: kelvo ? `Kelvo window: ${title}` : isKnown ? title : '',
    };
    if (!offered.has(tab.url)) offered.set(tab.url, tab);
  }
  return [...offered.values()];
}
