/*
 * Builds the whole page as one string from the block state and the current version. Only
 * `readyVersion` makes a difference: it changes both the sentence and the main button. A click
 * leads to an address made of the prefix and `restart`, `download` or `quit`, so whatever shows
 * the page has to handle these three. The string is a snapshot, and a change of state needs
 * another call.
 */
import { escapeHtml } from '../shared/html.ts';
import { PRODUCT_DOMAIN } from './downloadHosts.ts';
import type { BlockState } from './updateController.ts';

/** The page runs no scripts, so its links report clicks with addresses that start like this. */
export const BLOCK_ACTION_PREFIX = 'kelvo-update://';

/** Returns the page that replaces a program that is too old to be used. */
export function renderBlockHtml(state: BlockState, currentVersion: string): string {
  const { readyVersion } = state;
  // `next` is inserted below as it is, so the version has to be escaped here.
  const next =
    readyVersion === undefined
      ? 'The new version is downloading in the background.'
      : `Version ${escapeHtml(readyVersion)} is ready — restarting takes a few seconds.`;
  // While there is nothing to restart into, this is a plain span, which can't be clicked or
  // reached with Tab.
  const restart =
    readyVersion === undefined
      ? '<span class="primary waiting">Downloading update…</span>'
      : `<a class="primary" href="${BLOCK_ACTION_PREFIX}restart">Restart to update</a>`;
  // The policy blocks whatever it doesn't list, so an image, font or script added here wouldn't
  // load. The inline style block needs the `style-src` exception.
  return `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'">
<title>Update required</title>
<style>
  :root { color-scheme: light dark; --back: #f4f6fa; --text: #142033; --soft: #55657f;
    --accent: #0f766e; --on-accent: #ffffff; }
  @media (prefers-color-scheme: dark) {
    :root { --back: #0f172a; --text: #e6ebf4; --soft: #9fadc4; --accent: #5eead4;
      --on-accent: #06231f; }
  }
  body { margin: 0; min-height: 100vh; display: grid; place-items: center; padding: 2rem;
    box-sizing: border-box; background: var(--back); color: var(--text);
    font: 16px/1.5 system-ui, sans-serif; }
  main { max-width: 24rem; display: grid; gap: 1rem; justify-items: center; text-align: center; }
  h1 { margin: 0; font-size: 1.5rem; font-weight: 600; }
  p { margin: 0 0 .5rem; color: var(--soft); }
  a { color: var(--accent); }
  a:focus-visible { outline: 3px solid var(--text); outline-offset: 3px; }
  .primary { padding: .6rem 1.6rem; border-radius: .6rem; font-weight: 600;
    text-decoration: none; background: var(--accent); color: var(--on-accent); }
  .waiting { background: none; color: var(--soft); }
  .quit { font-size: .85rem; color: var(--soft); }
</style>
<main>
  <h1>Update required</h1>
  <p>KELVO ${escapeHtml(currentVersion)} is no longer supported. ${next}</p>
  ${restart}
  <a href="${BLOCK_ACTION_PREFIX}download">Download from ${escapeHtml(PRODUCT_DOMAIN)}</a>
  <a class="quit" href="${BLOCK_ACTION_PREFIX}quit">Quit KELVO</a>
</main>
</html>`;
}
