import type { BrowserDriver } from '../driver/browserDriver.ts';

/**
 * Returns what the links in the page say that lead to that address. What their words say about it also
 * holds if it is opened without a click.
 */
export const linksTo = (driver: BrowserDriver, address: string): Promise<readonly string[]> =>
  // An error page has no links.
  driver.evaluate(linksInPage, address).catch(() => []);

/** Runs in the page and can use nothing from outside. */
function linksInPage(address: string): string[] {
  const MAX_LINKS = 5;
  const LABEL_LENGTH = 60;
  const isThere = (link: HTMLAnchorElement | HTMLAreaElement): boolean =>
    link.href === new URL(address, document.baseURI).href &&
    !link.closest('nav, [role=navigation]');
  return Array.from(document.links)
    .filter(isThere)
    .slice(0, MAX_LINKS)
    .map((link) => (link.ariaLabel || link.innerText || link.title).trim().slice(0, LABEL_LENGTH));
}
