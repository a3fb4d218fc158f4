import { expect, test } from 'vitest';

import { startWebServer } from './server.ts';
import { openTestWindow } from './testWindow.ts';

test('what is typed in the settings is saved without a button, or says why it can’t be', async () => {
  const server = await startWebServer({ port: 0 });
  let identity = 'Orders';
  let isFull = false;
  const { evaluate, until, signIn, close } = await openTestWindow(server, (router) => {
    router.handle('project-identity:get', () => ({ identity }));
    router.handle('project-identity:set', (_event, request) => {
      if (isFull) throw new Error('the disk is full');
      ({ identity } = request);
      return { ok: true };
    });
  });
  const field = `document.querySelector('[aria-label="Your project in one line"]')`;
  const type = (text: string) =>
    evaluate(`{
      ${field}.select();
      document.execCommand('insertText', false, ${JSON.stringify(text)});
      location.hash = 'settings/models';
    }`);
  const openAgain = () => evaluate(`location.hash = 'settings/project'`);
  try {
    await signIn();
    await until(`document.querySelector('.window')`);
    await openAgain();
    await until(`${field}?.value === 'Orders'`);
    await type('Refunds');
    await openAgain();
    await until(`${field}.checkVisibility()`);
    expect([identity, await evaluate(`${field}.value`)]).toEqual(['Refunds', 'Refunds']);

    isFull = true;
    await type('Returns');
    await openAgain();
    await until(`${field}.closest('.group').innerText.includes('The disk is full')`);
    isFull = false;
    await evaluate(`location.hash = 'settings/models'`);
    await openAgain();
    await until(`${field}.closest('.group').innerText.includes('Saved.')`);
    expect([identity, await evaluate(`${field}.value`)]).toEqual(['Returns', 'Returns']);
  } finally {
    await close();
    await server.close();
  }
});
