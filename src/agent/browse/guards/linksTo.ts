import type { BrowserDriver } from '../driver/browserDriver.ts';
import { languagesOf } from './languages.ts';

/**
 * Returns what the links in the page say that lead to that address. What their words say about it also
 * holds if it is opened without a click.
 */
export const linksTo = (driver: BrowserDriver, address: string) =>
  driver
    .evaluate(linksInPage, address)
    .then(({ names, text, lang }) => ({ names, languages: languagesOf(text, lang) }))
    // An error page has no links.
    .catch(() => ({ names: [], languages: [] }));

/** Runs in the page and can use nothing from outside. */
function linksInPage(address: string) {
  const { href } = new URL(address, document.baseURI);
  const names = Array.from(document.links)
    .filter((link) => link.href === href && !link.closest('nav, [role=navigation]'))
    .slice(0, 5)
    .map((link) => (link.ariaLabel || link.innerText || link.title).trim().slice(0, 60));
  const text = names.length > 0 ? document.body.innerText.slice(0, 3_000) : '';
  return { names, text, lang: document.documentElement.lang };
}
