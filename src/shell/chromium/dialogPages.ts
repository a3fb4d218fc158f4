import type { MessageBoxOptions, OpenDialogOptions } from 'electron';

import { escapeHtml } from '../../shared/html.ts';
import { BACKGROUND } from './blankPage.ts';

/** A page for the program's own dialogs. It returns the user's answer through a promise. */
export interface DialogPage {
  readonly url: string;
  readonly title: string;
  readonly width: number;
}

const WIDTH = 480;
/** For a message of several paragraphs, which would otherwise be taller than it is wide. */
const WIDE = 600;
const LONG_DETAIL = 300;

const CSP = "default-src 'none'; style-src 'unsafe-inline'; script-src 'unsafe-inline'";

/** The web app's colours. */
const STYLE = `
  :root { color-scheme: light dark; font: 14px/1.5 system-ui, sans-serif;
    --text: light-dark(#142033, #e6ebf4); --surface: light-dark(#fff, #151e31);
    --edge: light-dark(#7d8aa1, #71809b); --accent: light-dark(#0f766e, #5eead4);
    --on-accent: light-dark(#fff, #06231f); --focus: light-dark(#1d6fd6, #8bd8ff); }
  body { margin: 0; padding: 20px 24px; box-sizing: border-box;
    background: ${BACKGROUND}; color: var(--text); }
  h1 { font-size: 16px; margin: 0 0 8px; }
  p { margin: 0 0 12px; white-space: pre-line; overflow-wrap: anywhere; }
  footer { display: flex; justify-content: flex-end; gap: 8px; margin-top: 20px; }
  button, input, select { box-sizing: border-box; border: 1px solid var(--edge); border-radius: 6px;
    background: var(--surface); color: var(--text); font: inherit; }
  button { padding: 5px 16px; }
  button.main { background: var(--accent); border-color: var(--accent); color: var(--on-accent); }
  input, select { width: 100%; padding: 6px 10px; }
  select { height: 260px; margin-top: 10px; padding: 4px; }
  option { padding: 3px 8px; border-radius: 4px; }
  :focus-visible { outline: 2px solid var(--focus); outline-offset: 2px; }`;

/**
 * Adjusts the window's height to its content, even if the window gets its first size after the page.
 */
const fit = (width: number) => `
  document.body.style.width = '${width}px';
  (onresize = () => resizeTo(
    ${width} + outerWidth - innerWidth,
    document.body.offsetHeight + outerHeight - innerHeight,
  ))();`;

function dialogPage(title: string, width: number, body: string, script: string): DialogPage {
  const html = `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="${CSP}">
<title>${escapeHtml(title)}</title>
<style>${STYLE}</style>
${body}
<script>${script}${fit(width)}</script>
</html>`;
  return { title, width, url: `data:text/html;charset=utf-8,${encodeURIComponent(html)}` };
}

/** `answer` resolves to the index of the chosen button. */
export function messagePage(options: MessageBoxOptions, cancelId: number): DialogPage {
  const { title = '', message, detail = '', buttons = [], defaultId = 0 } = options;
  const labels = buttons.length > 0 ? buttons : ['OK'];
  const buttonsHtml = labels.map((label, index) =>
    index === defaultId
      ? `<button class="main" autofocus>${escapeHtml(label)}</button>`
      : `<button>${escapeHtml(label)}</button>`,
  );
  return dialogPage(
    title || message,
    detail.length > LONG_DETAIL ? WIDE : WIDTH,
    // Screen readers then read all of it, not only the button that has the focus.
    `<section role="alertdialog" aria-labelledby="message" aria-describedby="detail">
    <h1 id="message">${escapeHtml(message)}</h1><p id="detail">${escapeHtml(detail)}</p>
    <footer>${buttonsHtml.join('')}</footer></section>`,
    `var answer = new Promise((resolve) => {
      document.querySelectorAll('button').forEach((button, index) => {
        button.onclick = () => resolve(index);
      });
      onkeydown = (event) => { if (event.key === 'Escape') resolve(${cancelId}); };
    });`,
  );
}

/** What the user does on the folder page: open a folder, choose one, or cancel. */
export type FolderAnswer = { readonly open: string } | { readonly choose: string } | 'cancel';

/** A folder as the page lists it. */
export interface ListedFolder {
  readonly name: string;
  readonly path: string;
}

/**
 * `show(path, folders, unreadable)` lists a folder and resolves to a `FolderAnswer`. If the user's last
 * path can't be read, it stays in its field to be corrected.
 */
export function folderPage(options: OpenDialogOptions): DialogPage {
  const { title = 'Choose a folder', message = '', buttonLabel = 'Choose' } = options;
  return dialogPage(
    title,
    WIDTH,
    `<p id="message">${escapeHtml(message)}</p>
    <input aria-label="Folder" aria-describedby="message" spellcheck="false" autofocus>
    <select aria-label="Folders in it" size="2"></select>
    <footer><button>Cancel</button><button class="main">${escapeHtml(buttonLabel)}</button></footer>`,
    `const [input, list] = document.querySelectorAll('input, select');
    const [cancel, choose] = document.querySelectorAll('button');
    function show(path, folders, unreadable) {
      const isFirst = input.value === '';
      input.value = unreadable ?? path;
      // Typing then replaces the path, so that "~" stands at its start.
      if (isFirst) input.select();
      input.setCustomValidity(unreadable === undefined ? '' : 'Kelvo can’t open this folder.');
      input.reportValidity();
      list.replaceChildren(...folders.map(({ name, path }) => new Option(name, path)));
      list.selectedIndex = -1;
      return new Promise((resolve) => {
        const open = (path) => resolve({ open: path });
        list.onchange = () => (input.value = list.value);
        list.onclick = ({ target }) => { if (target.matches('option')) open(target.value); };
        cancel.onclick = () => resolve('cancel');
        choose.onclick = () => resolve({ choose: input.value });
        onkeydown = ({ key, target }) => {
          if (key === 'Escape') resolve('cancel');
          if (key !== 'Enter') return;
          // Buttons handle this key themselves.
          if (target === list && list.value) open(list.value);
          if (target === input) input.value === path ? choose.click() : open(input.value);
        };
      });
    }`,
  );
}
