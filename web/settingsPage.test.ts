/*
 * Tests the settings as a user meets them: scripts run in a window from openTestWindow, and the
 * page's requests are answered by small handlers. What those handlers remember lives in variables
 * of the test, so a test can change an answer while the page is open and compare what was stored
 * with what is shown. Each test signs in, waits for the window and then moves between sections by
 * setting location.hash. Page changes arrive later than the script that causes them, so a check is
 * sound only after a wait for something visible. The window is closed before the server it talks
 * to, also when a check fails.
 */
import { expect, test, vi } from 'vitest';

import { MAX_GLOSSARY_TERMS, normalizeGlossary } from '../src/data/secureStore/glossaryTerms.ts';
import { startWebServer } from './server.ts';
import { openTestWindow } from './testWindow.ts';

test('what is typed in the settings is saved without a button, or says why it can’t be', async () => {
  const server = await startWebServer({ port: 0 });
  let identity = 'Orders';
  // Read on each save, so the test can make saving fail and work again while the page stays open.
  let isFull = false;
  const { evaluate, until, signIn, close } = await openTestWindow(server, (router) => {
    router.handle('project-identity:get', () => ({ identity }));
    // A thrown error is how saving fails here. Its message starts in lower case, but the page is
    // expected to show it as a sentence: “The disk is full”.
    router.handle('project-identity:set', (_event, request) => {
      if (isFull) throw new Error('the disk is full');
      // Without the parentheses, the opening brace would start a block instead of an assignment.
      // It comes after the check, so a failed save leaves the former identity in place.
      ({ identity } = request);
      return { ok: true };
    });
  });
  // This is a piece of page code, not an element. It is looked up anew wherever it is inserted, so
  // it still finds the field if the page has replaced it.
  const field = `document.querySelector('[aria-label="Your project in one line"]')`;
  // Selecting first makes the new text replace the old. insertText fires the input events of real
  // typing, which setting value wouldn't. The section is left in the same script, so saving can't
  // depend on a pause or on a further click.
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
    // The first visit waited for the field's value. Here the field is already known to the page,
    // so its visibility is what tells that the section is open again.
    await until(`${field}.checkVisibility()`);
    // The first entry is what the handler stored, the second what the page shows. Either could be
    // right without the other.
    expect([identity, await evaluate(`${field}.value`)]).toEqual(['Refunds', 'Refunds']);

    isFull = true;
    await type('Returns');
    await openAgain();
    await until(`${field}.closest('.group').innerText.includes('The disk is full')`);
    // Nothing is typed after this. The page must have kept “Returns” through the failure and hand
    // it over once the section has been left and opened again.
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

test('the settings say what of a text can’t be saved', async () => {
  const server = await startWebServer({ port: 0 });
  let terms: string[] = [];
  let identity = '';
  const { evaluate, until, signIn, close } = await openTestWindow(server, (router) => {
    router.handle('glossary:get', () => ({ terms, max: MAX_GLOSSARY_TERMS }));
    router.handle('glossary:set', (_event, request) => {
      // The real normalizing function runs here, so the page is tested against the true rules for
      // terms. The reply holds what was kept, which can be less than what was sent.
      terms = normalizeGlossary(request.terms);
      return { ok: true, terms };
    });
    router.handle('project-identity:get', () => ({ identity }));
    router.handle('project-identity:set', (_event, request) => {
      // The text is cut without an error and the reply says no more than ok, so the page can't
      // learn of the cut from this reply.
      identity = request.identity.slice(0, 200);
      return { ok: true };
    });
  });
  // Types into the field with this label and returns a function that waits for words near that
  // same field. Bound to the field's group, it can't be satisfied by a message that belongs to
  // another setting.
  const type = async (label: string, text: string) => {
    const field = `document.querySelector('[aria-label="${label}"]')`;
    await until(`${field}?.checkVisibility()`);
    await evaluate(`{
      ${field}.select();
      document.execCommand('insertText', false, ${JSON.stringify(text)});
    }`);
    return (words: string) =>
      until(`${field}.closest('.group').innerText.includes(${JSON.stringify(words)})`);
  };
  try {
    await signIn();
    await until(`document.querySelector('.window')`);
    await evaluate(`location.hash = 'settings/meeting'`);
    const write = (text: string) => type('Words to spell right', text);
    // Of these three lines one is saved: “kelvo” repeats “Kelvo” in another case, and “O” is
    // shorter than two characters. No line break follows the “O”, so it may still be the start of
    // a longer word.
    const isSaved = await write('Kelvo\nkelvo\nO');
    await isSaved('Saved: 1 of at most 40.');
    // While the cursor is in the field, the unfinished last line isn't complained about. The blur
    // that follows ends the typing, and then “O” is named.
    expect(await evaluate(`document.body.innerText`)).not.toContain('Not saved');
    await evaluate(`document.activeElement.blur()`);
    await isSaved('Not saved: “O”. A name has 2 to 60 characters');
    // “Long name ” has 10 characters, so seven of them make 70, or 69 without the last space: more
    // than the 60 allowed. “2027” has a valid length and is refused all the same. The message
    // names the first and counts the other.
    await write(`2027\nKelvo\n${'Long name '.repeat(7)}`);
    await isSaved('Not saved: “2027” and 1 more.');
    // The names run from “Name 0” to “Name 40”, which is 41 for a list of 40, so the last one
    // finds no room. The final line break marks that last line as finished.
    await write(Array.from({ length: 41 }, (_, index) => `Name ${index}`).join('\n') + '\n');
    await isSaved('Not saved: “Name 40”. The list is full.');

    await evaluate(`location.hash = 'settings/project'`);
    // “Orders ” has 7 characters, so this makes 280, of which the handler keeps 200.
    const isKept = await type('Your project in one line', 'Orders '.repeat(40));
    await isKept('only the first 200 characters');
  } finally {
    await close();
    await server.close();
  }
});

test('a key that is removed doesn’t stay on the screen in the phone’s code', async () => {
  const server = await startWebServer({ port: 0 });
  const services = ['google'];
  let isShown = true;
  const { evaluate, until, signIn, close } = await openTestWindow(server, (router) => {
    router.handle('provider:get', () => ({ provider: 'google' }));
    router.handle('keys:status', () => ({ services, secure: true }));
    router.handle('keys:validate', () => ({ ok: true }));
    // splice(0) empties the very array that keys:status returns, so the next status no longer
    // lists the key.
    router.handle('keys:delete', () => ({ ok: true, services: services.splice(0) }));
    // Nothing else sets isShown to false, so its value at the end proves that the page itself
    // asked for the code to be closed.
    router.handle('mobile-pairing:close-qr', () => {
      isShown = false;
      return { ok: true };
    });
  });
  try {
    await signIn();
    await until(`document.querySelector('.window')`);
    await evaluate(`location.hash = 'settings/models'`);
    const press = async (label: string) => {
      const button = `document.querySelector('[aria-label="${label}"]')`;
      await until(button);
      await evaluate(`${button}.click()`);
    };
    await press('Change: Google Gemini');
    // However narrow the window is, no button is alone on its line.
    const lines = await evaluate(`(() => {
      const form = document.querySelector('.things .edit');
      form.style.width = '24rem';
      return new Set([...form.querySelectorAll('button')].map((button) => button.offsetTop)).size;
    })()`);
    expect(lines).toBe(1);
    await press('Disconnect Google Gemini');
    // isShown is read once after this, without waiting. The request to close the code must
    // therefore have arrived by the time the key is shown as disconnected.
    await until(`document.querySelector('[aria-label="Connect: Google Gemini"]')`);
    expect(isShown).toBe(false);
  } finally {
    await close();
    await server.close();
  }
});

test('the keyboard keeps its place in a list, but is never on the next row’s button after one is removed', async () => {
  const server = await startWebServer({ port: 0 });
  // Removing assigns a new, filtered array. The handlers look the variable up when they are
  // called, so later requests see the shorter list.
  let repos = ['orders', 'payments', 'refunds'].map((name) => ({
    id: name,
    name,
    path: `/${name}`,
  }));
  const { evaluate, until, signIn, close } = await openTestWindow(server, (router) => {
    router.handle('repos:list', () => ({ ok: true, repos }));
    router.handle('repos:refresh', (_event, request) => ({
      ok: true,
      repo: repos.find(({ id }) => id === request.id),
    }));
    router.handle('repos:remove', (_event, { id: gone }) => {
      repos = repos.filter(({ id }) => id !== gone);
      return { ok: true };
    });
    const services = ['jira'];
    router.handle('keys:status', () => ({ services, secure: true }));
    router.handle('keys:delete', () => {
      services.pop();
      return { ok: true };
    });
  });
  // click() alone doesn't move the focus. The button is focused first and then pressed through
  // activeElement, as with a keyboard, so that the focus is on the row that is about to disappear.
  const press = async (label: string) => {
    const button = `document.querySelector('[aria-label="${label}"]')`;
    await until(button);
    await evaluate(`${button}.focus()`);
    await evaluate(`document.activeElement.click()`);
  };
  try {
    await signIn();
    await until(`document.querySelector('.window')`);
    await evaluate(`location.hash = 'settings/connections'`);
    await press('Remove orders');
    await until(`!document.querySelector('[aria-label="Remove orders"]')`);
    // If the focus went to “Remove payments” instead, pressing the key once more would remove a
    // second repository. It goes to the heading of the list.
    expect(await evaluate(`document.activeElement.innerText`)).toBe('Repositories');
    // Only somebody who moves with the keyboard needs to see that.
    const frameAfter = (event: string) =>
      evaluate(`{
        dispatchEvent(${event});
        getComputedStyle(document.activeElement).outlineStyle;
      }`);
    // The focus stays on the heading for all three checks, so a difference in its outline comes
    // from the event alone: a pointer or an ordinary key shows none, Tab does.
    expect(await frameAfter(`new PointerEvent('pointerdown')`)).toBe('none');
    expect(await frameAfter(`new KeyboardEvent('keydown', { key: 'x' })`)).toBe('none');
    expect(await frameAfter(`new KeyboardEvent('keydown', { key: 'Tab' })`)).toBe('solid');

    await press('Change: Jira');
    await press('Disconnect Jira');
    // Unlike a removed repository, this row remains, so the focus may stay in it. The button there
    // now connects, and pressing it again destroys nothing.
    await until(`document.activeElement.ariaLabel === 'Connect: Jira'`);
  } finally {
    await close();
    await server.close();
  }
});

test('a connected repository is offered to the coding agent, under a name that is still free', async () => {
  const server = await startWebServer({ port: 0 });
  const repos = ['orders', 'shop'].map((name) => ({ id: name, name, path: `/${name}` }));
  const repoMap: Record<string, string> = { ORD: '/orders' };
  const { evaluate, until, signIn, close } = await openTestWindow(server, (router) => {
    router.handle('repos:list', () => ({ ok: true, repos }));
    router.handle('coding-agent:get-settings', () => ({ enabled: true, repoMap }));
    // The chosen name and the id of the repository arrive as separate arguments. Writing to
    // repoMap also changes what get-settings returns next.
    router.handle('coding-agent:pick-repo-folder', (_event, key, id) => {
      repoMap[key] = `/${id}`;
      return { ok: true, path: repoMap[key] };
    });
  });
  // Several lists can have the class things. The one with a select in it is the one where a
  // repository gets its name.
  const list = `document.querySelector('.things:has(select)')`;
  // The name is put between single quotes as it is, so it must not contain one.
  const add = (name: string) =>
    evaluate(`{
      ${list}.querySelector('input').value = '${name}';
      ${list}.querySelector('form button').click();
    }`);
  try {
    await signIn();
    await until(`document.querySelector('.window')`);
    await evaluate(`location.hash = 'settings/coding'`);
    await until(`${list}?.checkVisibility()`);
    // In capitals this is ORD, which already stands for /orders. The page has to refuse it rather
    // than point the name at another folder.
    await add('ord');
    await until(`document.querySelector('.toasts').innerText.includes('ORD is already')`);
    await add(' my_shop');
    await until(`${list}.innerText.includes('MY_SHOP')`);
    // “ my_shop” has lost its space and become capitals. The test never touches the select, so the
    // form itself offered shop, the repository without a name. ORD is unchanged by the refused
    // attempt.
    expect(repoMap).toEqual({ ORD: '/orders', MY_SHOP: '/shop' });
  } finally {
    await close();
    await server.close();
  }
});

test('the state of a work tool is the true one, and a cancelled sign-in leaves room for the next', async () => {
  const server = await startWebServer({ port: 0 });
  // Holds the function that answers each sign-in. A sign-in stays open until the test calls its
  // function, which lets the first one end after the second has begun.
  const signIns: ((reply: object) => void)[] = [];
  // Cancelling is acknowledged, but doesn't end the open sign-in. The page mustn't rely on the two
  // coming together.
  const cancelled = vi.fn(() => ({ ok: true }));
  const { evaluate, until, signIn, close } = await openTestWindow(server, (router) => {
    // Jira is in both lists: there is a key, but it can't be used. The row must show the second
    // fact, while Confluence simply has its key.
    const slots = { services: ['jira', 'confluence'], unusable: ['jira'], secure: true };
    router.handle('keys:status', () => slots);
    router.handle('slack-connect', () => new Promise((answer) => signIns.push(answer)));
    router.handle('slack-connect:cancel', cancelled);
  });
  const row = (name: string) =>
    `[...document.querySelectorAll('.things li')].find((li) => li.innerText.startsWith('${name}'))`;
  const stateOf = (name: string) => evaluate(`${row(name)}.children[1].innerText`);
  try {
    await signIn();
    await until(`document.querySelector('.window')`);
    await evaluate(`location.hash = 'settings/connections'`);
    await until(row('Slack'));
    expect(await stateOf('Jira')).toBe('Kelvo can’t use this site');
    expect(await stateOf('Confluence')).toBe('Key saved');

    // What the first button of the row does depends on the state: it opens the form, cancels a
    // running sign-in, and opens the form again after that.
    const press = () => evaluate(`${row('Slack')}.querySelector('button').click()`);
    const signInToSlack = () => evaluate(`${row('Slack')}.querySelector('.main').click()`);
    await press();
    await signInToSlack();
    await vi.waitFor(() => expect(signIns).toHaveLength(1));
    await press();
    await vi.waitFor(() => expect(cancelled).toHaveBeenCalledOnce());
    // The next one doesn't wait until the last one has ended, nor does it show how that ended.
    await press();
    await signInToSlack();
    await vi.waitFor(() => expect(signIns).toHaveLength(2));
    // The first sign-in ends only now, while the second is running. Its failure belongs to an
    // attempt that nobody waits for any more.
    signIns[0]!({ ok: false, error: 'Slack connection cancelled' });
    // This request goes to the server and back after the late answer was given, which leaves time
    // for that answer to reach the page. Without it, the next check could pass just by being
    // early.
    await evaluate(`kelvoDesktop.keys.status()`);
    expect(await stateOf('Slack')).toBe('Connecting Slack');
    await press();
    expect(await stateOf('Slack')).toBe('Not connected');
  } finally {
    await close();
    await server.close();
  }
});

test('what is typed for one work tool stays while another is being connected', async () => {
  const server = await startWebServer({ port: 0 });
  const services: string[] = [];
  const { evaluate, until, signIn, close } = await openTestWindow(server, (router) => {
    router.handle('keys:status', () => ({ services, secure: true }));
    router.handle('keys:set', (_event, { service }) => {
      services.push(service);
      return { ok: true };
    });
  });
  try {
    await signIn();
    await until(`document.querySelector('.window')`);
    await evaluate(`location.hash = 'settings/connections'`);
    await until(`document.querySelector('[aria-label="Connect: Jira"]')`);
    await evaluate(`{
      for (const name of ['Jira', 'Web search']) {
        document.querySelector('[aria-label="Connect: ' + name + '"]').click();
      }
      const [site, key] = document.querySelectorAll('[aria-label="Jira site"], [aria-label="Brave Search key"]');
      site.value = 'shop.atlassian.net';
      site.focus();
      key.value = 'a key';
      key.form.requestSubmit();
    }`);
    await until(`document.querySelector('[aria-label="Change: Web search"]')`);
    // The half-filled Jira form wasn't sent along with the other one.
    expect(services).toEqual(['brave']);
    // The list has changed around the field, yet both its text and the focus are still there.
    expect(await evaluate(`document.activeElement.value`)).toBe('shop.atlassian.net');
    const typed = [
      'http://jira/browse/ORD-1',
      ' \u200bShop',
      'https://shop.atlassian.net/jira/x?y',
    ];
    // Setting value fires no event, so input is dispatched by hand before the validity is read.
    // The first address is refused. The second passes despite a space and an invisible U+200B in
    // front, the third despite its path and query.
    expect(
      await evaluate(`${JSON.stringify(typed)}.map((value) => {
        const site = document.querySelector('[aria-label="Jira site"]');
        site.value = value;
        site.dispatchEvent(new Event('input'));
        return site.checkValidity();
      })`),
    ).toEqual([false, true, true]);
    // Whoever cancels sees what is true by then.
    await evaluate(`{
      document.querySelector('[aria-label="Connect: Confluence"]').click();
      const { form } = document.activeElement.closest('ul').querySelector('[aria-label="Jira site"]');
      for (const field of form.querySelectorAll('input')) field.value ||= 'mine@shop.example';
      form.requestSubmit();
    }`);
    // ||= filled only the empty fields, so the form was sent with the last address from the loop
    // above.
    await until(`document.querySelector('[aria-label="Change: Jira"]')`);
    // This form was opened before Jira was connected. Closing it must not bring back the old
    // “Connect”: the one submitted form counts for Confluence as well.
    await evaluate(`document.querySelector('[aria-label$="leave Confluence as it is"]').click()`);
    await until(`document.querySelector('[aria-label="Change: Confluence"]')`);
  } finally {
    await close();
    await server.close();
  }
});
