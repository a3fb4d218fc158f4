/*
 * Tests what the engineer sees before and around the start of a meeting: the greeting, the choice
 * of what to listen to, and the warnings about servers, keys and the memory. The handlers answer
 * from variables that a test changes between two visits, so a changed page shows that it has asked
 * again. Some tests also count the requests, because asking too often is as wrong as not asking.
 * Where sound or time matters, functions of the browser are replaced inside the page before the
 * step that uses them.
 */
import { expect, test, vi } from 'vitest';

import { wavFile } from './page/capture/wav.ts';
import { startWebServer } from './server.ts';
import { clockFrom, openTestWindow } from './testWindow.ts';

test('the start of a meeting names it, and says immediately if nothing here could transcribe it', async () => {
  // The sample has 60 * 32,000 = 1,920,000 samples of the same value, so it can be played but
  // contains no speech.
  const server = await startWebServer({
    port: 0,
    sampleMeeting: wavFile(new Int16Array(60 * 32_000).fill(900)),
  });
  let isServerThere = false;
  let briefings = 0;
  const { evaluate, until, signIn, close } = await openTestWindow(server, (router) => {
    router.handle('inference-mode:get', () => ({ mode: 'local', localEnabled: true }));
    router.handle('inference-mode:health', () => ({ ok: isServerThere }));
    // The meetings don't come with the reply but in an event of their own, sent before it. The
    // event repeats the requestId, which ties it to the request.
    router.handle('briefing:run', ({ sender }, { requestId }) => {
      briefings += 1;
      // Fourteen minutes ahead, the meeting is still to come, so the start page can say when it
      // starts.
      const scheduledAt = new Date(Date.now() + 14 * 60_000).toISOString();
      const meeting = { id: 'a', title: 'Orders', scheduledAt, briefing: null, joinUrl: null };
      sender.send('briefing:event', { requestId, event: { type: 'events', events: [meeting] } });
      return { ok: true };
    });
  });
  const open = (place: string) => evaluate(`location.hash = '${place}'`);
  const says = (selector: string, words: string) =>
    until(`document.querySelector('${selector}')?.innerText.includes('${words}')`);
  const noServer = 'The local model server isn’t responding.';
  try {
    await signIn();
    await says('.start h2', 'Hello, Mira');
    await says('.start .problem', noServer);
    // By now the start page has finished its own check. It hasn't asked for the calendar, which
    // happens only when “today” is opened.
    expect(briefings).toBe(0);
    await open('today');
    await says('.today .entries', 'Orders');
    // Changed while another place is open, so the warning can only go away if the page checks the
    // server again on its return.
    isServerThere = true;
    await open('live');
    await says('.start h2', 'Orders starts in');
    await until(`!document.querySelector('.start .problem')`);
    // The start page named the meeting from what “today” had loaded, without a second request.
    expect(briefings).toBe(1);

    // The server goes away after the form has found it working. The meeting starts nevertheless,
    // and the warning moves to the running meeting.
    isServerThere = false;
    await evaluate(`document.querySelector('.start input[value=sample]').click()`);
    await evaluate(`document.querySelector('.start').requestSubmit()`);
    await says('.live-problems', `Kelvo can’t write anything down yet. ${noServer}`);
  } finally {
    await close();
    await server.close();
  }
});

test('the sample meeting is only chosen while nothing else could be transcribed, or for once', async () => {
  // The server gets a function that reads this variable, so a new list takes effect the next time
  // the page asks.
  let withoutKey = ['Google', 'Anthropic'];
  let provider: string | null = null;
  const server = await startWebServer({
    port: 0,
    sampleMeeting: wavFile(new Int16Array(60 * 32_000).fill(900)),
    preparedVendors: () => withoutKey,
  });
  const { evaluate, until, signIn, close } = await openTestWindow(server, (router) =>
    router.handle('provider:get', () => ({ provider })),
  );
  const choose = (kind: string) =>
    evaluate(`document.querySelector('.start input[value=${kind}]').click()`);
  const click = (label: string) =>
    evaluate(`[...document.querySelectorAll('.live button')]
      .find((each) => each.innerText === '${label}').click()`);
  const isChosen = (kind: string) =>
    until(`document.querySelector('.start')?.checkVisibility() &&
      document.querySelector('.start input[value=${kind}]')?.checked`);
  /** The form asks again what there is to choose from. */
  const comeBack = async () => {
    // Without this, the old inputs could satisfy isChosen before the form has been drawn again,
    // and the test would check the former choice.
    await evaluate(`document.querySelector('.start fieldset').remove()`);
    await evaluate(`location.hash = 'settings'`);
    // The page must really have left before it returns, or the two changes of the hash could pass
    // as none.
    await until(`document.querySelector('.settings')?.checkVisibility()`);
    await evaluate(`location.hash = 'live'`);
  };
  try {
    await signIn();
    await isChosen('sample');
    await choose('room');
    await comeBack();
    // The sample was the page's own choice, the room is the engineer's. That one outlasts a new
    // look at the keys.
    await isChosen('room');
    await choose('sample');
    // Anthropic's models can't listen.
    [withoutKey, provider] = [['Google'], 'anthropic'];
    // Google is now the one vendor without a key, and the chosen provider can't listen. So nothing
    // but the sample can be used, and the earlier choice of the room gives way.
    await comeBack();
    await isChosen('sample');
    await until(`document.querySelector('.start').innerText.includes('Without a key for Google')`);
    await choose('shared');
    await until(`document.querySelector('.start .problem').innerText.includes('Google')`);
    await choose('sample');
    // The sample was picked by hand just before, but at a time when nothing else would have
    // worked. With the key there, that no longer counts and the form returns to “shared”.
    withoutKey = [];
    await comeBack();
    await isChosen('shared');

    // This time there is an alternative, so the choice is deliberate. It survives leaving the
    // page, but is used up by one meeting: after “New meeting”, “shared” is chosen again.
    await choose('sample');
    await comeBack();
    await isChosen('sample');
    await click('Start listening');
    await until(`document.querySelector('.clock').checkVisibility()`);
    await click('Stop');
    await until(`document.querySelector('.live .bar').innerText.includes('New meeting')`);
    await click('New meeting');
    // Before anything has answered, too.
    expect(await evaluate(`document.querySelector('.start input[value=shared]').checked`)).toBe(
      true,
    );
  } finally {
    await close();
    await server.close();
  }
});

test('a meeting in which nothing was heard has an end, and one that can’t start leads back to the form', async () => {
  const server = await startWebServer({
    port: 0,
    sampleMeeting: wavFile(new Int16Array(60 * 32_000).fill(900)),
    preparedVendors: () => ['Google'],
  });
  const { evaluate, until, signIn, close } = await openTestWindow(server, () => undefined);
  const start = () => evaluate(`document.querySelector('.start').requestSubmit()`);
  const says = (words: string) =>
    until(`document.querySelector('.live').innerText.includes('${words}')`);
  try {
    await signIn();
    await until(`document.querySelector('.start input[value=sample]')?.checked`);
    // Replaced on the prototype, so whichever AudioContext the page creates will fail to start.
    await evaluate(`AudioContext.prototype.resume = async () => { throw new Error('No device'); }`);
    await start();
    await says('No device');
    // The bar holds nothing but its title: no Stop and no “New meeting”, since no meeting has
    // begun.
    expect(await evaluate(`document.querySelector('.live .bar').innerText`)).toBe('Live');

    // On a busy machine, Stop can come before the first sound.
    await evaluate(`AudioContext.prototype.resume = function () { return this.suspend(); }`);
    // resume() now succeeds but leaves the sound suspended. The meeting counts as started, while
    // no sound ever arrives.
    await start();
    await until(`document.querySelector('.stop').checkVisibility()`);
    await evaluate(`document.querySelector('.stop').click()`);
    await says('New meeting');
    await says('Nobody said anything.');
  } finally {
    await close();
    await server.close();
  }
});

test('a rejected key is reported before a meeting and checked once a minute, one that works only once', async () => {
  const server = await startWebServer({ port: 0 });
  const checked: string[] = [];
  // Holds the names that keys:validate receives. The same vendor is “claude” in the status and
  // “anthropic” here.
  const rejected = new Set(['google', 'anthropic']);
  const { evaluate, until, signIn, close } = await openTestWindow(server, (router) => {
    router.handle('provider:get', () => ({ provider: 'anthropic' }));
    router.handle('keys:status', () => ({ services: ['google', 'claude'], secure: true }));
    router.handle('keys:validate', (_event, { provider }) => {
      checked.push(provider);
      return rejected.has(provider)
        ? { ok: false, errorClass: 'AUTH', error: 'Invalid key' }
        : { ok: true };
    });
  });
  // For “settings/models”, the class to wait for is the part before the slash, “settings”.
  const open = async (place: string) => {
    await evaluate(`location.hash = '${place}'`);
    await until(`document.querySelector('.${place.split('/')[0]}').checkVisibility()`);
  };
  const note = `document.querySelector('.start .row')?.innerText`;
  try {
    await until(`document.querySelector('.person')`);
    // The clock is replaced before signing in, so that the timers started afterwards already
    // follow it.
    await evaluate(clockFrom('now()'));
    await signIn();
    await until(`${note}?.includes('Google rejected your key. Open Settings')`);
    // Nine steps of a sixth of a minute are 90 seconds: enough for one repeated check, but not for
    // two.
    for (let second = 0; second < 90; second += 10) await evaluate(`pass(1 / 6)`);
    await vi.waitFor(() => expect(checked).toHaveLength(2));
    // Being online again is a reason to check immediately, without waiting for the rest of the
    // minute.
    await evaluate(`dispatchEvent(new Event('online'))`);
    await vi.waitFor(() => expect(checked).toHaveLength(3));
    // Empties the array that the handler writes to. What it holds at the end was asked after this
    // point.
    checked.length = 0;
    rejected.delete('google');
    await open('today');
    await open('live');
    // The meeting would be transcribed, but have no cards.
    await until(`${note}.includes('Anthropic rejected your key.')`);
    rejected.clear();
    await open('settings/models');
    // match returns null while the words are missing, hence the “?.”. Both keys must be shown as
    // working.
    await until(
      `document.querySelector('.settings').innerText.match(/The key works/g)?.length === 2`,
    );
    await open('live');
    await until(`!${note}.includes('rejected')`);
    // Google's key worked at the first check and isn't checked again. Anthropic's was rejected
    // once, so it is checked a second time in the settings.
    expect(checked).toEqual(['google', 'anthropic', 'anthropic']);
  } finally {
    await close();
    await server.close();
  }
});

test('every repair of the memory is reported until the engineer has seen it', async () => {
  const server = await startWebServer({ port: 0 });
  let repairedAt = 1000;
  // Counts the answers given, one for each time the page is loaded.
  let asked = 0;
  const { evaluate, until, signIn, load, close } = await openTestWindow(server, (router) => {
    router.handle('memory:status', () => {
      asked += 1;
      return { ok: true, total: 1, unsynced: 0, repairedAt };
    });
  });
  // Without “?? false”, a page that has no notices would give undefined, which the check for false
  // below wouldn't accept.
  const isReported = `(document.querySelector('.notices')?.innerText.includes('damaged') ?? false)`;
  try {
    await signIn();
    await until(isReported);
    await load();
    await until(isReported);
    await evaluate(`document.querySelector('.notices button').click()`);
    await load();
    // The third load must have asked first. Otherwise the missing notice could just mean that the
    // page doesn't know of the repair yet.
    await vi.waitFor(() => expect(asked).toBe(3));
    expect(await evaluate(isReported)).toBe(false);
    // A different time means another repair. Having closed the notice about 1000 doesn't silence
    // the one about 2000.
    repairedAt = 2000;
    await load();
    await until(isReported);
  } finally {
    await close();
    await server.close();
  }
});
