import { escapeHtml } from '../../shared/html.ts';

/** A page for listening to clips. It is a single file that needs nothing but its clips. */
export interface Page {
  readonly title: string;
  readonly heading?: string;
  readonly body: string;
  readonly style?: string;
  /** Available to the script as `page`. */
  readonly data?: unknown;
  readonly script?: string;
}

const STYLE = `
  body { font: 16px/1.5 system-ui, sans-serif; max-width: 44rem; margin: 2rem auto; padding: 0 1rem; }
  ol { list-style: none; padding: 0; }
  li { border-top: 1px solid #ccc; padding: 1rem 0; }
  audio { display: block; width: 100%; }
  small { color: #666; }
  .good { color: #17692f; }
  .bad { color: #a32020; }
  .unknown { color: #666; }`;

export function renderPage(page: Page): string {
  const { title, heading = title, body, style = '', data, script = '' } = page;
  return `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<title>${escapeHtml(title)}</title>
<style>${STYLE}${style}
</style>
<h1>${escapeHtml(heading)}</h1>
${body}
<script>
const page = ${scriptValue(data)};
${script}
</script>
</html>
`;
}

/** A name may contain text that would end the script and start another one. */
function scriptValue(value: unknown): string {
  return (JSON.stringify(value) ?? 'null').replaceAll('<', String.raw`\u003c`);
}

export function audioPlayer(source: string): string {
  return `<audio controls preload="none" src="${escapeHtml(source)}"></audio>`;
}
