import type { MessageBoxOptions } from 'electron';

import { escapeHtml } from '../../shared/html.ts';

/** The pages of the program's own dialogs. Each puts what the user answers in a promise. */

export const DIALOG_WIDTH = 480;
/** For a message of several paragraphs, which would otherwise be taller than it is wide. */
const WIDE_DIALOG_WIDTH = 600;
const LONG_DETAIL = 300;

export function widthFor({ detail = '' }: MessageBoxOptions): number {
  return detail.length > LONG_DETAIL ? WIDE_DIALOG_WIDTH : DIALOG_WIDTH;
}

const STYLE = `
  :root { color-scheme: light dark; font: 14px/1.5 system-ui, sans-serif; }
  body { margin: 0; padding: 20px 24px; box-sizing: border-box; }
  h1 { font-size: 16px; margin: 0 0 8px; }
  p { margin: 0 0 12px; white-space: pre-line; overflow-wrap: anywhere; }
  footer { display: flex; justify-content: flex-end; gap: 8px; margin-top: 20px; }
  button { font: inherit; padding: 6px 16px; border-radius: 8px; border: 1px solid #8886; }
  button.main { background: #2563eb; border-color: #2563eb; color: #fff; }
  input, ul { width: 100%; box-sizing: border-box; font: inherit; }
  input { padding: 6px 10px; border-radius: 8px; border: 1px solid #8886; }
  ul { list-style: none; margin: 10px 0 0; padding: 0; height: 260px; overflow: auto;
    border: 1px solid #8886; border-radius: 8px; }
  li { padding: 4px 12px; cursor: pointer; }
  li:hover { background: #8883; }`;

/** The window takes the height of what it says, also when it gets its first size after the page. */
const fit = (width: number) => `
  document.body.style.width = '${width}px';
  (onresize = () => resizeTo(
    ${width} + outerWidth - innerWidth,
    document.body.offsetHeight + outerHeight - innerHeight,
  ))();`;

function pageUrl(title: string, body: string, script: string): string {
  const html = `<!doctype html><meta charset="utf-8"><title>${escapeHtml(title)}</title>
<style>${STYLE}</style>${body}<script>${script}</script>`;
  return `data:text/html;charset=utf-8,${encodeURIComponent(html)}`;
}

/** `answer` comes to the index of the button chosen. */
export function messagePageUrl(options: MessageBoxOptions, cancelId: number): string {
  const { title = '', message, detail = '', buttons = [], defaultId = 0 } = options;
  const labels = buttons.length > 0 ? buttons : ['OK'];
  const buttonsHtml = labels.map((label, index) =>
    index === defaultId
      ? `<button class="main" autofocus>${escapeHtml(label)}</button>`
      : `<button>${escapeHtml(label)}</button>`,
  );
  return pageUrl(
    title || message,
    `<h1>${escapeHtml(message)}</h1><p>${escapeHtml(detail)}</p><footer>${buttonsHtml.join('')}</footer>`,
    `var answer = new Promise((resolve) => {
      document.querySelectorAll('button').forEach((button, index) => {
        button.onclick = () => resolve(index);
      });
      onkeydown = (event) => { if (event.key === 'Escape') resolve(${cancelId}); };
    });
    ${fit(widthFor(options))}`,
  );
}

/** What the user does in the folder page: go to a folder, choose the one shown, or give up. */
export type FolderAnswer = { readonly go: string } | 'choose' | 'cancel';

/** `show(folder, names)` lists a folder and comes to a `FolderAnswer`. */
export function folderPageUrl(title: string, message: string, button: string): string {
  return pageUrl(
    title,
    `<p>${escapeHtml(message)}</p><input aria-label="Folder" spellcheck="false"><ul></ul>
    <footer><button>Cancel</button><button class="main">${escapeHtml(button)}</button></footer>`,
    `const [input, list] = document.querySelectorAll('input, ul');
    const [cancel, choose] = document.querySelectorAll('button');
    function show(folder, names) {
      input.value = folder;
      list.scrollTop = 0;
      return new Promise((resolve) => {
        list.replaceChildren(...['..', ...names].map((name) => {
          const item = document.createElement('li');
          item.textContent = name;
          item.onclick = () => resolve({ go: name });
          return item;
        }));
        cancel.onclick = () => resolve('cancel');
        choose.onclick = () => resolve(input.value === folder ? 'choose' : { go: input.value });
        onkeydown = (event) => {
          if (event.key === 'Escape') resolve('cancel');
          if (event.key === 'Enter') choose.click();
        };
      });
    }
    ${fit(DIALOG_WIDTH)}`,
  );
}
