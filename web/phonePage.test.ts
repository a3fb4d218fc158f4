/*
 * Opens the phone's page and the dashboard in a test window against a real web server, and follows
 * pairing, questions and coding sessions from both ends. The page is driven by scripts that run
 * inside it, while the desktop program's part is played by calling the back end directly. The page
 * asks for news at intervals, so what it should show is mostly waited for and not looked up once.
 */
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';

import { expect, test, vi } from 'vitest';

import type { CodingAgentEvent } from '../src/agent/codingAgent/record/relayContract.ts';
import type { MobileBundleV1 } from '../src/agent/mobile/relay/bundle.ts';
import { asRecord, recordsOf } from '../src/shared/input.ts';
import { newTestFolder } from '../src/shared/testFolder.ts';
import { SAMPLE_ACCOUNTS } from '../standins/backEnd/accounts.ts';
import { startWebServer } from './server.ts';
import { openTestWindow } from './testWindow.ts';

/**
 * Mira is the user of these tests. Tomas is there to show that one account can't act for another
 * and that a new pairing replaces his.
 */
const [mira, tomas] = SAMPLE_ACCOUNTS as [(typeof SAMPLE_ACCOUNTS)[0], (typeof SAMPLE_ACCOUNTS)[0]];

/**
 * The preparation belongs to the event by its id, so `calendarEventId` has to be the same
 * `release`.
 */
function bundleFor(briefDate: string): MobileBundleV1 {
  // A date with a time but no zone is read as local time, so the event is at nine wherever the
  // test runs.
  const startsAt = new Date(`${briefDate}T09:00`).toISOString();
  const event = { id: 'release', title: 'Release', startsAt, endsAt: startsAt };
  return {
    schemaVersion: 1,
    kind: 'daily',
    generatedAt: new Date().toISOString(),
    briefDate,
    brief: { markdown: '', sections: [] },
    calendar: [{ ...event, attendees: [], isOrganizer: false }],
    meetingPreps: [
      {
        calendarEventId: 'release',
        detailedBriefMarkdown: '## Heads up\n- The migration goes out.',
        jiraTickets: [],
        relatedCards: [],
        openQuestions: ['who watches the queue?'],
        attendeeContext: '',
      },
    ],
    memoryHead: '',
    recentSummaries: [],
  };
}

test('after a restart, the phone’s page asks for its new address, and is still paired there', async () => {
  // Both servers get this file. It is what carries the pairing across the restart.
  const recordsFile = join(newTestFolder(), 'records.ndjson');
  // With port 0, the system picks a free one, so tests can run side by side.
  const first = await startWebServer({ port: 0, recordsFile });
  const window = await openTestWindow(first, () => undefined);
  // `JSON.stringify` turns the words into a valid script literal, whatever quotes or line breaks
  // they contain.
  const says = (words: string) =>
    window.until(`document.documentElement.innerText.includes(${JSON.stringify(words)})`);
  const open = (address: string) =>
    window.evaluate(`void (location.href = ${JSON.stringify(address)})`);
  await open(`${first.url}/phone#${first.backEnd.phone.newPairingCode(mira)}`);
  // While the window moves to another page, a script in it may fail, so `waitFor` tries again.
  await vi.waitFor(() => says('Mira Solberg’s desktop'));
  await first.close();
  // On the same port, requests to the old address reach the new server. The two `url`s must
  // therefore differ in another part, or the messages below wouldn't appear.
  const second = await startWebServer({ port: first.port, recordsFile });
  try {
    // The page that is still open has to notice this by itself; nothing loads it again.
    await says('This address is no longer valid.');
    await open(`${first.url}/phone`);
    await vi.waitFor(() => says('Kelvo has a new address'));
    // A `main` without a style sheet would be a block, so this shows that the page gets its styles
    // under the old address too.
    await window.until(`getComputedStyle(document.querySelector('main')).display === 'grid'`);
    // This address carries no code, so the pairing must be the one from before the restart.
    await open(`${second.url}/phone`);
    await vi.waitFor(() => says('Mira Solberg’s desktop'));
  } finally {
    await window.close();
    await second.close();
  }
});

test('a pairing code that was used doesn’t stay on the screen', async () => {
  const server = await startWebServer({ port: 0 });
  const codes: string[] = [];
  // Follows what the program would show: `show-qr` sets it and `close-qr` clears it.
  let isShown = false;
  const { evaluate, until, signIn, close } = await openTestWindow(server, (router) => {
    router.handle('mobile-pairing:info', () => ({ ok: true, provider: 'google' }));
    router.handle('mobile-pairing:show-qr', (_event, { pairingCode }) => {
      codes.push(pairingCode);
      isShown = true;
      return { ok: true, provider: 'google' };
    });
    router.handle('mobile-pairing:close-qr', () => {
      isShown = false;
      return { ok: true };
    });
  });
  const press = async (label: string) => {
    // The label is put between single quotes as it is, so it must not contain a straight
    // apostrophe.
    const button = `[...document.querySelectorAll('button')].find((each) => each.innerText === '${label}')`;
    await until(button);
    await evaluate(`${button}.click()`);
  };
  // Stands for a phone elsewhere: it pairs with nothing but the code, without a token and without
  // the window.
  const pair = (pairingCode: string) =>
    server.backEnd.answer({
      method: 'POST',
      path: '/api/phone/pair',
      query: new URLSearchParams(),
      token: undefined,
      body: { pairingCode },
    });
  try {
    await signIn();
    await until(`document.querySelector('.window')`);
    await evaluate(`location.hash = 'settings/phone'`);
    await press('Pair a browser');
    const link = `document.querySelector('.settings p[role=status] a')`;
    await until(link);
    const code = String(await evaluate(`${link}.hash.slice(1)`));
    await press('Show the code');
    await vi.waitFor(() => expect(isShown).toBe(true));
    // Two codes are open now, one in the link and one on display. Using the first must remove the
    // link and leave the other on display.
    await pair(code);
    await until(`!${link}`);
    expect(isShown).toBe(true);
    // This is the code that the program was given to show, so now its display has to close.
    await pair(codes[0]!);
    await vi.waitFor(() => expect(isShown).toBe(false));
  } finally {
    await close();
    await server.close();
  }
});

test('a browser is paired by a link, asks, and reads the evening’s bundle', async () => {
  const server = await startWebServer({ port: 0 });
  const { phone } = server.backEnd;
  const window = await openTestWindow(server, (router) => {
    const card = { requestedQuery: 'Who is on call?', sections: [{ items: ['Callum.'] }] };
    router.handle('set-auth-token', () => true);
    router.handle('mobile-qa:list', () => ({ ok: true, groups: [{ cards: [{ card }] }] }));
  });
  const { evaluate, until } = window;
  // Serves the pairing form and the question form alike. `querySelector` takes the first match, so
  // it relies on only one of them being on the page.
  const enter = (text: string) =>
    evaluate(`{
      document.querySelector('.pairing input, .ask textarea').value = ${JSON.stringify(text)};
      document.querySelector('.pairing button, .ask button').click();
    }`);
  const says = (words: string) =>
    until(`document.documentElement.innerText.includes(${JSON.stringify(words)})`);
  // `account` is who sends the bundle and `assemblyUserId` whom it is for. They are separate so
  // that a mismatch can be tried.
  const publish = (account: typeof mira, assemblyUserId: string) =>
    phone.answerProgram(account, 'POST /api/mobile/bundles', {
      kind: 'daily',
      briefDate: '2027-01-12',
      assemblyUserId,
      payload: bundleFor('2027-01-12'),
    });
  try {
    await window.signIn();
    await until(`document.querySelector('.window')`);
    await evaluate(`location.hash = 'settings/phone'`);
    const button = `[...document.querySelectorAll('button')].find((each) => each.innerText === 'Pair a browser')`;
    await until(button);
    await says('Who is on call?');
    await evaluate(`${button}.click()`);
    await until(`document.querySelector('p[role=status] a')`);
    // Kept for later: the link is opened only after the page has been paired with somebody else.
    const link = String(await evaluate(`document.querySelector('p[role=status] a').href`));

    // A wrong code has to lead to the form in which another one can be entered.
    await evaluate(`location.href = 'phone#WRONG'`);
    // Requests to a page that is being left get no answer.
    const shows = async (selector: string) =>
      expect(await evaluate(`document.querySelector('${selector}') !== null`)).toBe(true);
    await vi.waitFor(() => shows('.pairing'));
    // It looks for news ten times as often.
    await evaluate(`{
      const wait = setTimeout;
      globalThis.setTimeout = (task, ms) => wait(task, ms === 1500 ? 150 : ms);
    }`);
    await says('has expired');
    // A copied code may bring an invisible character along, and a typed one may be in lower case.
    // Both have to work.
    await enter(`\u200b${phone.newPairingCode(tomas).toLowerCase()}`);
    await says('Tomas Okoro’s desktop');
    // What was wrong with the other code doesn't matter any more.
    expect(await evaluate(`document.querySelector('.toasts').innerText`)).toBe('');
    // Her link replaces his pairing, and may be opened twice.
    for (let time = 0; time < 2; time++) {
      await evaluate(`location.href = ${JSON.stringify(link)}`);
      await says('Mira Solberg’s desktop');
      // The code must not stay in the address. An empty hash also makes opening the same link
      // again a real change, so the second round does test something.
      await until(`location.hash === ''`);
    }
    // The same bundle is refused from Tomas and accepted from Mira, so the sender's account is
    // what decides.
    expect(publish(tomas, mira.id)).toMatchObject({ status: 403 });
    expect(publish(mira, mira.id)).toMatchObject({ status: 200 });
    await says('Tuesday, 12 January');
    await says('for Mira Solberg');
    await says('Open: who watches the queue?');

    // A hidden page sends no requests until it is visible again.
    const setHidden = (isHidden: boolean) =>
      evaluate(`{
        Object.defineProperty(document, 'hidden', { configurable: true, value: ${isHidden} });
        document.dispatchEvent(new Event('visibilitychange', { bubbles: true }));
      }`);
    // The browser lists each resource it has loaded, so the length of the list tells whether the
    // page is still sending requests.
    const asked = () => evaluate(`performance.getEntriesByType('resource').length`);
    await setHidden(true);
    // Requests in progress may still finish.
    const before = await vi.waitFor(async () => {
      // Two equal counts 500 ms apart mean that it is quiet. A page that still looked every 150 ms
      // would have asked about three times in between.
      const count = await asked();
      await pause(500);
      expect(await asked()).toBe(count);
      return count;
    });
    await setHidden(false);
    await until(`performance.getEntriesByType('resource').length > ${String(before)}`);

    await enter('How many duplicates?');
    await says('waiting for your desktop');
    // The test changes this row further down and expects the page to show it, so `rowsOf` has to
    // return the stored row and not a copy.
    const [row] = phone.mailbox.rowsOf(mira.id);
    expect(row?.payload).toMatchObject({
      briefDate: '2027-01-12',
      question: 'How many duplicates?',
    });
    const post = (route: string, body: object) =>
      phone.answerProgram(mira, `POST /api/mobile/dispatch/${route}`, { id: row?.id, ...body });
    post('status', { status: 'running', trigger: 'poll', statusNote: 'checking Jira' });
    await says('checking Jira');
    // The desktop fell asleep a minute ago.
    row!.heardAt! -= 60_000;
    // The status was “running”, but after a minute of silence it no longer counts, and the
    // question is shown as waiting again.
    await says('waiting for your desktop');
    const freshnessNote = 'from your calendar, as of 11:28, just now';
    post('respond', { answer: { answerMarkdown: '57 of them.', freshnessNote } });
    await says('57 of them.');
    await says(freshnessNote);
    // An answer from years ago can't be from “just now”, so the page has to drop these words and
    // give the date instead. At noon UTC, it is 13 January in every zone from UTC−12 to UTC+11.
    row!.answer = { ...row!.answer, answeredAt: '2020-01-13T12:00:00.000Z' };
    await says('from your calendar, as of 11:28 · Monday, 13 January 2020, ');
    // Looking once is enough, because the line above has already waited for the new text.
    expect(await evaluate(`document.querySelector('.questions').innerText`)).not.toContain(
      'just now',
    );

    // The next question includes the conversation.
    await enter('And on Friday?');
    await vi.waitFor(() =>
      expect(phone.mailbox.rowsOf(mira.id)[1]?.payload['history']).toEqual([
        { question: 'How many duplicates?', answerMarkdown: '57 of them.' },
      ]),
    );

    // A coding session is requested, started and answered.
    const program = (route: string, body?: object) =>
      phone.answerProgram(mira, route.replace(' ', ' /api/desktop/coding-agent/'), body);
    // The session is that of the first pending event, so this works only until the events are
    // consumed at the end.
    const postEvent = (type: string, data: object) =>
      program('POST events', { sessionRef: pending()[0]?.sessionRef, type, data });
    // Reading removes nothing: the events stay in their order until `consume`, so the numbers 0, 1
    // and 2 below keep their meaning.
    const pending = () =>
      recordsOf(asRecord(program('GET pending')?.json)['events']) as unknown as CodingAgentEvent[];
    const press = async (label: string) => {
      const wanted = `[...document.querySelectorAll('.coding button')].find((each) => each.innerText === '${label}')`;
      await until(wanted);
      await evaluate(`${wanted}.click()`);
    };
    // An expression and not a value, so that the scripts below can both read it and assign to it.
    const task = `document.querySelector('.coding textarea').value`;
    await evaluate(`${task} = 'In UTF-8: do ord-423'`);
    // While this is being sent, the next words are typed.
    await evaluate(`{
      document.querySelector('.coding form button').click();
      ${task} += 'And then';
    }`);
    await vi.waitFor(() => expect(pending()).toHaveLength(1));
    // The button is free again once the request is finished. Before that, the field could still be
    // cleared, and the next check would prove nothing.
    await until(`!document.querySelector('.coding form button').ariaDisabled`);
    expect(await evaluate(task)).toBe('And then');
    // “UTF-8” has the shape of a ticket key as well and comes first, but `ord-423` has to be
    // found.
    expect(pending()[0]).toMatchObject({
      type: 'start',
      data: { request: 'In UTF-8: do ord-423', ticketKey: 'ord-423' },
    });
    // A brief without a problem is a plan, which the page offers with the button “Start”.
    postEvent('confirm', { brief: 'I remove the duplicates.', problem: null });
    await press('Start');
    await vi.waitFor(() => expect(pending()[1]?.response).toEqual({ action: 'start' }));
    const reply = `document.querySelector('.coding .session form')`;
    await until(`${reply}.checkVisibility()`);
    // Until there is a session, nobody would read any words.
    postEvent('confirm', { problem: 'Couldn’t start: the disk is full.' });
    await says('the disk is full');
    expect(await evaluate(`${reply}.checkVisibility()`)).toBe(false);
    // A step doesn't take anybody away from what they are reading.
    await evaluate(`{
      document.querySelector('.coding').style.marginTop = '2000px';
      document.querySelector('main').scrollTop = 0;
    }`);
    postEvent('progress', { steps: [{ kind: 'message', text: 'I look at the table.' }] });
    await says('I look at the table.');
    expect(await evaluate(`document.querySelector('main').scrollTop`)).toBe(0);
    // The part that changes something is on the second line, so the page has to show the whole
    // command with its line break.
    const command = 'npm test # before we go on\ndropdb orders';
    postEvent('permission', { command, reason: 'changes a database' });
    await says(command);
    postEvent('question', { text: 'Which one?', options: ['The first'] });
    await press('The first');
    // A chosen option is sent as text, just like typed words.
    await vi.waitFor(() => expect(pending()[2]?.data).toEqual({ text: 'The first' }));
    // Nobody would answer words that were sent while the session was being closed, or later ones.
    await until(`${reply}.checkVisibility()`);
    // The page hasn't heard of this event when the form is submitted right after it.
    postEvent('handed-off', { branch: 'kelvo/ord-423' });
    await evaluate(`{
      ${reply}.querySelector('textarea').value = 'And the tests?';
      ${reply}.requestSubmit();
    }`);
    // The words have to be on the screen although the form is gone, so that they aren't lost to
    // whoever typed them.
    await says('And the tests?');
    expect(await evaluate(`${reply}.checkVisibility()`)).toBe(false);
    // The phone also follows what was started on the desktop.
    const steps = [{ kind: 'lookup', tool: 'search_past_meetings', query: 'x', result: 'found' }];
    const data = { steps, ticketKey: 'ORD-7', title: 'The footer' };
    // The page has never seen this session, so its title has to come from the event itself.
    program('POST events', { sessionRef: 'desk', type: 'progress', data });
    await says('ORD-7 · The footer');
    await says('Looked in past meetings');
    // A session that began on the desktop can be answered from the phone too.
    await until(`document.querySelector('.session:last-child form').checkVisibility()`);
    program('POST consume', { ids: pending().map(({ id }) => id) });
    expect(pending()).toEqual([]);

    // The next user finds no pairing in the program's own browser.
    await window.load();
    await until(`document.querySelector('.window')`);
    await evaluate(`location.hash = 'settings/account'`);
    const signOut = `[...document.querySelectorAll('button')].find((each) => each.innerText === 'Sign out')`;
    await until(signOut);
    await evaluate(`${signOut}.click()`);
    // The buttons with the accounts show that the sign-out is finished. Leaving earlier could find
    // the pairing still there.
    await vi.waitFor(() => shows('.person'));
    await evaluate(`location.href = 'phone'`);
    await vi.waitFor(() => shows('.pairing'));
  } finally {
    await window.close();
    await server.close();
  }
});

test('the plan for a coding request comes into view below an older session, and can be cancelled', async () => {
  const server = await startWebServer({ port: 0 });
  const { phone } = server.backEnd;
  const { evaluate, until, close } = await openTestWindow(server, () => undefined);
  // Takes the session's name, because these sessions begin without a request from the page.
  const postEvent = (sessionRef: string, type: string, data: object) =>
    phone.coding.answerProgram(mira.id, 'POST /api/desktop/coding-agent/events', {
      sessionRef,
      type,
      data,
    });
  // Being in the document isn't enough: the element must have exactly this text and lie within the
  // height of the window from top to bottom.
  const isInView = (text: string) =>
    until(`[...document.querySelectorAll('.coding p, .coding button')].some((each) => {
      const { top, bottom } = each.getBoundingClientRect();
      return each.innerText === ${JSON.stringify(text)} && top >= 0 && bottom <= innerHeight;
    })`);
  try {
    // Enough lines to fill more than a screen, so that the newer session is out of sight unless
    // the page scrolls to it.
    const steps = Array.from({ length: 60 }, () => ({ kind: 'message', text: 'I look further.' }));
    postEvent('older', 'progress', { steps });
    postEvent('older', 'done', { message: '', branch: 'kelvo/ord-7' });
    const code = phone.newPairingCode(mira);
    await evaluate(`location.href = ${JSON.stringify(`${server.url}/phone#${code}`)}`);
    await vi.waitFor(() => until(`document.querySelector('.session')`));
    // Somebody who opens the page wants to see their day first.
    expect(await evaluate(`document.querySelector('main').scrollTop`)).toBe(0);

    // A desktop that is awake has its plan ready before the page looks for news.
    postEvent('newer', 'confirm', { brief: 'I remove the duplicates.', problem: null });
    await isInView('Start');
    // The session added last is the newer one, and the last button of its plan is the one that
    // cancels.
    await evaluate(`document.querySelector('.session:last-child button:last-child').click()`);
    await isInView('Cancelled');
  } finally {
    await close();
    await server.close();
  }
});
