/*
 * Bundles the page's Markdown reader, loads it into a window and compares the HTML it builds with
 * the expected strings. The reader returns nodes rather than a string, so they are appended to an
 * element and read back through `innerHTML`, which is why text appears escaped in the
 * expectations. The table covers `markdown`, and the last check covers `wordsOf`, which formats
 * far less.
 */
import { fileURLToPath } from 'node:url';

import { build } from 'esbuild';
import { expect, test } from 'vitest';

import { startWebServer } from './server.ts';
import { openTestWindow } from './testWindow.ts';

/** Answers and the HTML that the page builds for them, without attributes that only affect its looks. */
const ANSWERS: readonly (readonly [what: string, answer: string, html: string])[] = [
  [
    'points within points, and code within a step',
    '- a\n  - **b**\n\n57. c\n    ```ts\n    if (d < 1)\n\n      e();\n    ```',
    '<ul><li>a<ul><li><strong>b</strong></li></ul></li></ul>' +
      '<ol start="57"><li>c<pre>if (d &lt; 1)\n\n  e();</pre></li></ol>',
  ],
  ['what is done and what isn’t', '- [x] a\n- [ ] b', '<ul><li>☑ a</li><li>☐ b</li></ul>'],
  [
    'a table',
    '| a | b |\n|---|--:|\n| `c\\|d` | *1* |',
    '<div><table><thead><tr><th>a</th><th style="text-align: right;">b</th></tr></thead><tbody>' +
      '<tr><td><code>c|d</code></td><td style="text-align: right;"><em>1</em></td></tr></tbody></table></div>',
  ],
  [
    'links to web pages, which end before the full stop',
    'See https://a.example/b_(c). Or [d][1], ![e](https://a.example/e.png).\n\n[1]: https://a.example/?f&amp;g',
    '<p>See <a href="https://a.example/b_(c)">https://a.example/b_(c)</a>. ' +
      'Or <a href="https://a.example/?f&amp;g">d</a>, <a href="https://a.example/e.png">e</a>.</p>',
  ],
  [
    'addresses of anything else as text',
    '[a](javascript:alert(1)) [b](java&#115;cript:1) [c.ts](src/c.ts) ![d](data:image/png,) e@f.example',
    '<p>a (javascript:alert(1)) b (javascript:1) c.ts (src/c.ts) d (data:image/png,) e@f.example</p>',
  ],
  [
    'HTML as text',
    '<script>alert(1)</script>\n\nA <img src=x onerror=alert(1)> &lt;b&gt; R&amp;D \\*',
    '<p>&lt;script&gt;alert(1)&lt;/script&gt;</p>' +
      '<p>A &lt;img src=x onerror=alert(1)&gt; &lt;b&gt; R&amp;D *</p>',
  ],
  [
    'headings below those of the page',
    '### a\n##### b\n# c\n> ## d',
    '<h2>a</h2><h3>b</h3><h2>c</h2><blockquote><h3>d</h3></blockquote>',
  ],
  ['code that was cut off', '```\na', '<pre>a</pre>'],
  ['nesting without an end', '>'.repeat(100_000), `<p>${'&gt;'.repeat(100_000)}</p>`],
];

test('answers are shown as models write them, and nothing in them can run', async () => {
  const server = await startWebServer({ port: 0 });
  const window = await openTestWindow(server, () => undefined);
  // `filter(Boolean)` drops empty entries, which `append` would turn into words such as
  // "undefined". The replacement removes other attributes, so `<a class="x" href="y">` is compared
  // as `<a href="y">`.
  const shown = (read: 'markdown' | 'wordsOf', text: string) =>
    window.evaluate(`{
      const element = document.createElement('div');
      element.append(...reader.${read}(${JSON.stringify(text)}).filter(Boolean));
      element.innerHTML.replace(/ (?!href|start|style)[a-z]+="[^"]*"/g, '');
    }`);
  try {
    // As an `iife` with a global name, the bundle puts its exports on `globalThis.reader`, where
    // `shown` finds them.
    const { outputFiles } = await build({
      entryPoints: [fileURLToPath(new URL('./page/markdown.ts', import.meta.url))],
      bundle: true,
      format: 'iife',
      globalName: 'globalThis.reader',
      write: false,
    });
    // Ending in `true` gives the evaluation a plain result, whatever the bundle ends with.
    await window.evaluate(`${outputFiles[0]?.text}; true`);
    for (const [what, answer, html] of ANSWERS) {
      // A soft expectation lets the remaining answers run after a mismatch, and `what` names the
      // one that failed.
      expect.soft(await shown('markdown', answer), what).toBe(html);
    }
    // Points of cards aren't Markdown: only emphasis, code and links are formatted.
    const point =
      '**a** *b* `c` [d](https://e.example) f[0](g) /\\.ts$/ __init__.py ~h~ <T> # 1. i';
    // `f[0](g)` stays as it was written, whereas `markdown` would turn `[c.ts](src/c.ts)` into
    // `c.ts (src/c.ts)`.
    expect(await shown('wordsOf', point)).toBe(
      '<strong>a</strong> <em>b</em> <code>c</code> <a href="https://e.example">d</a> ' +
        'f[0](g) /\\.ts$/ __init__.py ~h~ &lt;T&gt; # 1. i',
    );
  } finally {
    await window.close();
    await server.close();
  }
});
