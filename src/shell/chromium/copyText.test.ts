/*
 * Copies a text through the shell, pastes it into a text area with a browser command and compares
 * the two.
 */
import { expect, test } from 'vitest';

import type { Page } from './page.ts';
import { openTestShell, scriptsIn } from './testShell.ts';

test('text is copied to the clipboard, whatever it contains', async () => {
  const { shell, open, close } = await openTestShell();
  try {
    const window = await open('/');
    // Quotes, a backslash and a line separator would break the script that carries the text if
    // they weren't escaped.
    const text = `cd '/a b/it'\\''s' && claude \u2028 "`;
    await shell.copyText(text);
    const { inPage } = scriptsIn(() => window);
    await inPage(`document.body.append(document.createElement('textarea'))`);
    await inPage(`document.querySelector('textarea').focus()`);
    const browser = await (window.webContents as Page).ready;
    await browser.send('Input.dispatchKeyEvent', { type: 'keyDown', commands: ['paste'] });
    expect(await inPage(`document.querySelector('textarea').value`)).toBe(text);
  } finally {
    await close();
  }
});
