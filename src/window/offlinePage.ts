import { escapeHtml } from '../shared/html.ts';

/** The window's background, so that nothing flashes while a page loads. */
export const WINDOW_BACKGROUND = '#0f172a';

/**
 * Returns the page that the window shows if the web app can't be reached. Its button tries the entry
 * page again.
 */
export function offlinePageUrl(webAppUrl: string, entryUrl: string): string {
  const html = `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'; script-src 'unsafe-inline'">
<title>KELVO</title>
<style>
  body { margin: 0; min-height: 100vh; display: grid; place-content: center; gap: 1rem;
    justify-items: center; text-align: center; padding: 2rem; box-sizing: border-box;
    background: ${WINDOW_BACKGROUND}; color: #e6ebf4; font: 16px/1.5 system-ui, sans-serif; }
  h1 { margin: 0; font-size: 1.5rem; font-weight: 600; }
  p { margin: 0; color: #9fadc4; }
  a { margin-top: .5rem; padding: .6rem 1.6rem; border-radius: .6rem; background: #5eead4;
    color: #06231f; font-weight: 600; text-decoration: none; }
  a:focus-visible { outline: 3px solid #e6ebf4; outline-offset: 3px; }
</style>
<h1>Cannot Connect to KELVO</h1>
<p>Make sure the web app is running at ${escapeHtml(webAppUrl)}</p>
<a role="button" href="${escapeHtml(entryUrl)}">Retry</a>
<script>
  // Only once, because another click would interrupt the attempt.
  const retry = document.querySelector('a');
  retry.onclick = () => setTimeout(() => {
    retry.removeAttribute('href');
    retry.textContent = 'Connecting…';
  });
  // Unlike a real button, a link doesn't react to this key.
  retry.onkeydown = ({ key }) => { if (key === ' ') retry.click(); };
</script>
</html>`;
  return `data:text/html;charset=utf-8,${encodeURIComponent(html)}`;
}
