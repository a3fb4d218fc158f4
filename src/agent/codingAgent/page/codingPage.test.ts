/*
 * Drives the coding page in a browser and checks both what the engineer sees and what the page
 * asks of the program. A test sets the program's answers and views, pushes an event so that the
 * page loads them, and waits with `until` for the result. `program.asked` collects the requests in
 * order, so a comparison with the whole list also shows that nothing else was sent. Loading the
 * list and attaching to a session don't appear in it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

import { newTestFolder } from '../../../shared/testFolder.ts';
import type { CodingStep, CodingStepEvent } from '../record/codingStep.ts';
import { codingSession } from '../sessions/testSessions.ts';
import type { CodingConfirmView, CodingSessionView } from '../sessions/views.ts';
import { openCodingPage } from './testCodingPage.ts';

/**
 * Each test assigns this before it does anything else, because `afterEach` closes it.
 */
let page: Awaited<ReturnType<typeof openCodingPage>>;
beforeEach(() => {
  vi.spyOn(console, 'log').mockReturnValue();
  vi.spyOn(console, 'warn').mockReturnValue();
});
afterEach(async () => {
  await page.close();
  // The console stays quiet until the page is closed, so the spies are put back last.
  vi.restoreAllMocks();
});

/**
 * Numbers the steps from 1 in the order given: three steps get 1, 2 and 3.
 */
const steps = (...made: CodingStep[]): CodingStepEvent[] =>
  made.map((step, index) => ({ ...step, seq: index + 1, at: '' }));
const lookup = (tool: string): CodingStep => ({
  type: 'lookup',
  tool,
  query: 'retries',
  ok: true,
  resultChars: 3,
});

/**
 * `own` replaces whole fields and merges nothing inside them. A view of a stopped session
 * therefore needs both `running: false` and a record with the matching state.
 */
function viewOf(own: Partial<CodingSessionView> = {}): CodingSessionView {
  return {
    record: codingSession({ ref: 's1', state: 'running' }),
    running: true,
    stopping: false,
    question: null,
    permission: null,
    queued: [],
    events: [],
    ...own,
  };
}

/**
 * With no ticket, the request becomes the title. Its markup must appear as typed, and `problem:
 * null` is what allows the start.
 */
const card: CodingConfirmView = {
  ref: 's1',
  request: 'Fix <b>it</b>',
  ticketKey: null,
  ticketSummary: '',
  target: 'repo',
  targetName: 'shop',
  baseBranch: 'main',
  worktree: 'fix-it',
  brief: "I'll fix it.",
  problem: null,
};

/**
 * Gives undefined if nothing matches. Several line breaks in a row count as one, so the expected
 * texts don't depend on the spacing between blocks.
 */
const textOf = (selector: string) =>
  page.evaluate(
    `document.querySelector(${JSON.stringify(selector)})?.innerText.trim().replace(/\\n+/g, '\\n')`,
  );
/** From now on, the page's longer delays end only with the next call. */
const endWaits = () =>
  page.evaluate(`{
    const waits = globalThis.waits ?? [];
    const start = setTimeout;
    if (!globalThis.waits) setTimeout = (task, ms) => ms < 500 ? start(task, ms) : waits.push(task);
    globalThis.waits = waits;
    waits.splice(0).forEach((task) => task());
  }`);
/**
 * Takes the computed opacity, which is what the engineer sees, whatever rule or attribute causes
 * it.
 */
const looksUnavailable = (id: string) =>
  page.evaluate(`getComputedStyle(document.querySelector('#${id}')).opacity < 1`);

// Goes through a whole session on one page, because each stage starts with the focus and the state
// that the previous one left.
test('a session is requested, started, answered and stopped by keyboard', async () => {
  page = await openCodingPage(newTestFolder());
  const { program, browser, press, type, until, evaluate, push } = page;
  await until(`document.querySelector('#no-sessions').checkVisibility()`);
  // The first call only takes over `setTimeout`. It has to come before the plan appears, or the
  // hold on the start button could run out before it is checked.
  await endWaits();
  // No session is shown, so the slash leads to the request field.
  await press('/');
  await type('Fix <b>it</b>');
  program.answers['prepare'] = () => ({ ok: true, confirm: card });
  // It isn't clear yet where to work. A ticket says so.
  await press('Enter');
  // Without a ticket or a place, the page sends nothing. It shows the toast and moves the focus to
  // the first place.
  await until(`document.activeElement.name === 'place'`);
  expect(await textOf('.toasts')).toBe('Choose where Kelvo should work.');
  // The slash leads from the places back to the request, and Tab goes on to the ticket.
  await press('/', 'Tab');
  await type('ord-12');
  await press('Enter');
  // The start button gets the focus only if the plan has no problem and the form hasn't changed
  // since the plan was requested.
  await until(`document.activeElement.id === 'start'`);
  expect(await textOf('#confirm h2')).toBe('Fix <b>it</b>');
  expect(await textOf('#confirm-where')).toBe('shop @ main → worktree fix-it');
  // The key that sent the request may still be down.
  await press('Enter');
  // The ticket is sent as typed, and its project key in capitals becomes the place: `ord-12`
  // selects `ORD`. A single request means that neither the Enter without a place nor the one on
  // the held button got through.
  expect(program.asked).toEqual([['prepare', 'Fix <b>it</b>', 'ord-12', 'ORD']]);
  expect(await looksUnavailable('start')).toBe(true);
  await endWaits();
  expect(await looksUnavailable('start')).toBe(false);
  // Two patterns in explain.ts match this: the one about the branch name and the general one for
  // `fatal:`. The earlier one has to win, as the advice to rename shows.
  const gitsWords = "fatal: cannot lock ref 'refs/heads/kelvo/fix-it': 'refs/heads/kelvo' exists";
  program.answers['start'] = () => ({ ok: false, error: gitsWords });
  await press('Enter');
  await until(`document.querySelector('.failure')`);
  await until(`document.activeElement.id === 'start'`);
  // It is read aloud without git's words, and stays for as long as the engineer needs.
  await until(
    `document.querySelector('.announced').lastElementChild?.innerText.startsWith('Could not start.')`,
  );
  await endWaits();
  expect(await textOf('.failure p')).toMatch(
    /^Could not start\. .+Rename yours, then try again\.$/,
  );
  // `textContent` is compared instead of `textOf`, so git's words have to be unchanged to the last
  // character.
  expect(await evaluate(`document.querySelector('.failure pre').textContent`)).toBe(gitsWords);
  let begin = (): void => undefined;
  // Holds back the reply, so that the page can be examined while the start is still under way.
  const isBegun = new Promise<void>((resolve) => (begin = resolve));
  program.answers['start'] = async () => {
    await isBegun;
    // The view has to exist before the reply, because the page then loads the list and attaches to
    // the session at once.
    program.views.push(
      viewOf({
        question: {
          id: 'q1',
          text: 'Which one?',
          options: ['The first'],
          recommendation: 'None',
        },
      }),
    );
    return { ok: true };
  };
  await press('Enter');
  // The plan can still be read, and there is nothing left to decide.
  await until(`!document.querySelector('#choice').checkVisibility()`);
  // Escape cancels only while the cancel button is visible. If it did so now, the draft would be
  // forgotten and the started session wouldn't be opened.
  await press('Escape');
  expect(await textOf('#confirm-brief')).toBe("I'll fix it.");
  expect(await textOf('.toasts')).toBe('');
  begin();
  await until(`document.querySelector('#question').checkVisibility()`);
  expect(await textOf('#question')).toBe('❓ Which one?\nKelvo suggests: None\nThe first');
  expect(await textOf('#sessions')).toBe('No ticket\nFix the footer\n◐ working');

  // The new view has no question. The page attaches again after sending, so the option button
  // disappears while it has the focus.
  program.answers['sendText'] = () => {
    program.views[0] = viewOf({ queued: ['a', 'b'] });
    return { ok: true };
  };
  await evaluate(`document.querySelector('#question-options button').focus()`);
  // This was meant for what was there before.
  await press('Enter');
  // This ends the hold on the new question, and the next Enter answers it. The list at the end has
  // this answer once, so the earlier Enter had no effect.
  await endWaits();
  await press('Enter');
  // The focused element is gone, and the keyboard continues in the line below.
  await until(`document.activeElement.id === 'words'`);
  expect(await textOf('#meta')).toBe(
    '~/Kelvo/coding/worktrees/shop/fix-the-footer · branch kelvo/fix-the-footer · $0.00 · 2 messages waiting for the next turn',
  );
  program.answers['sendText'] = () => ({ ok: false, error: 'Not now' });
  await type('And the header:');
  await press('Shift+Enter');
  // While an input method is composing, Enter only accepts the characters and must not send. The
  // text typed next replaces the composed character, so the message ends with one 見出し.
  await browser.send('Input.imeSetComposition', { text: '見', selectionStart: 1, selectionEnd: 1 });
  await press('composing Enter');
  await type('見出し');
  await press('Enter');
  await until(`document.querySelector('.failure p')?.innerText === 'Not now'`);
  const words = 'And the header:\n見出し';
  // The field is emptied when the message is sent. After a failure, the words come back because
  // nothing new has been typed.
  expect(await evaluate(`document.querySelector('#words').value`)).toBe(words);
  await evaluate(`document.querySelector('.failure button').focus()`);
  await press('Enter');
  // Dismissed, it leaves the keyboard where the engineer can try again.
  await until(`document.activeElement.id === 'send'`);
  expect(await textOf('.toasts')).toBe('');

  await evaluate(`document.querySelector('#stop').focus()`);
  await press('Enter');
  // The view changes first and the event follows, since the event only tells the page to load
  // again.
  program.views[0] = viewOf({ stopping: true });
  push({ type: 'sessions' });
  await until(`document.querySelector('#meta').innerText.startsWith('Stopping · ')`);
  expect(await evaluate(`document.querySelector('#stop').checkVisibility()`)).toBe(false);
  program.views[0] = viewOf({
    running: false,
    record: codingSession({ ref: 's1', state: 'interrupted', endNote: 'Stopped.' }),
  });
  push({ type: 'sessions' });
  await until(`document.querySelector('#resume').checkVisibility()`);
  expect(await textOf('#meta')).toMatch(/^Stopped\. · /);
  await evaluate(`document.querySelector('#another').focus()`);
  await press('Enter');
  await until(`document.activeElement.id === 'request'`);
  // The form was cleared after the start, because it still matched the plan.
  expect(await evaluate(`document.activeElement.value`)).toBe('');
  // The first start failed and the second was the retry. An answer carries its question's id,
  // while a message without a question on the screen has undefined there.
  expect(program.asked.slice(1)).toEqual([
    ['start', 's1'],
    ['start', 's1'],
    ['sendText', 's1', 'The first', 'q1'],
    ['sendText', 's1', words, undefined],
    ['stop', 's1'],
  ]);
});

test('a decision applies to what the engineer has read, even if the same appears again', async () => {
  page = await openCodingPage(newTestFolder(), '?ref=s1');
  const { program, push, until, evaluate } = page;
  // Both rounds have the same option and command. The id in the question's text lets `until` see
  // that the new round is drawn.
  const wants = async (id: string) => {
    program.views[0] = viewOf({
      question: { id: `question ${id}`, text: `Which one, ${id}?`, options: ['The first'] },
      permission: { id, command: 'git push\u202e', reason: 'it leaves the worktree' },
    });
    push({ type: 'sessions' });
    await until(`document.querySelector('#question').innerText.includes('${id}')`);
  };
  const buttons = ['#question-options button', '#approve', '#deny'];
  const clickAll = async () => {
    for (const each of buttons) await evaluate(`document.querySelector('${each}').click()`);
  };
  await endWaits();
  await wants('a1');
  // U+202E reverses the direction of the text after it, so it is shown by its code and not
  // applied.
  expect(await textOf('#permission p')).toBe(
    'Kelvo wants to run git push[U+202E] — it leaves the worktree.',
  );
  // From here on, `a1` could be decided. If the page took `a2` for the same decision, the clicks
  // below would get through.
  await endWaits();
  await wants('a2');
  await clickAll();
  expect(await looksUnavailable('approve')).toBe(true);
  expect(program.asked).toEqual([]);
  await endWaits();
  expect(await looksUnavailable('approve')).toBe(false);
  await clickAll();
  // The view stays the same after each answer, so nothing is held again and all three clicks are
  // sent, with the ids of the second round.
  expect(program.asked).toEqual([
    ['sendText', 's1', 'The first', 'question a2'],
    ['answerPermission', 's1', true, 'a2'],
    ['answerPermission', 's1', false, 'a2'],
  ]);
  expect(await evaluate(`document.querySelector('#sessions').checkVisibility()`)).toBe(false);
});

test('a page that stays open follows the settings, and a session that is deleted elsewhere', async () => {
  page = await openCodingPage(newTestFolder());
  const { program, push, until, evaluate } = page;
  const { settings } = program;
  await until(`document.querySelector('#places input')`);
  // Without repositories, only the place for a new project is left.
  program.settings = { enabled: true, repoMap: {} };
  push({ type: 'sessions' });
  await until(`document.querySelectorAll('#places input').length === 1`);
  // There may be repositories that only have to be added.
  expect(await evaluate(`document.querySelector('#places :checked')`)).toBe(null);
  await evaluate(`document.querySelector('#add-repository').click()`);
  expect(program.asked).toEqual([['openSettings']]);
  await evaluate(`document.querySelector('#places [value=scratch]').click()`);
  // The ticket's project has no repository yet, so it says nothing about the place.
  await evaluate(`{
    const ticket = document.querySelector('#ticket');
    ticket.value = 'web-3';
    ticket.dispatchEvent(new Event('change'));
  }`);
  // Now the ticket's project has a repository. The places are drawn again, but the engineer's own
  // choice has to survive that.
  program.settings = { enabled: false, repoMap: { ...settings.repoMap, WEB: '/code/site' } };
  push({ type: 'sessions' });
  await until(`document.querySelector('#off').checkVisibility()`);
  expect(await textOf('#places')).toContain('site');
  expect(await evaluate(`document.querySelector('#places :checked').value`)).toBe('scratch');

  program.views.push(viewOf());
  push({ type: 'sessions' });
  await until(`document.querySelector('#sessions button')`);
  await evaluate(`document.querySelector('#sessions button').click()`);
  // Only a session that is already shown can be found missing, so this wait comes before the views
  // are emptied.
  await until(`document.querySelector('#session').checkVisibility()`);
  program.views.length = 0;
  push({ type: 'sessions' });
  await until(`document.querySelector('#new').checkVisibility()`);
});

test('in a small window at twice the zoom, nothing covers a decision', async () => {
  page = await openCodingPage(newTestFolder(), '?ref=s1');
  const { program, browser, push, until, evaluate } = page;
  await browser.send('Emulation.setDeviceMetricsOverride', {
    width: 450,
    height: 300,
    deviceScaleFactor: 2,
    mobile: false,
  });
  const text = 'I look at how the table is filled. '.repeat(20);
  program.views[0] = viewOf({
    events: steps({ type: 'message', text }),
    permission: { id: 'a1', command: 'git push', reason: 'it leaves the worktree' },
  });
  push({ type: 'sessions' });
  await until(`document.querySelector('#approve').checkVisibility()`);
  const ids = ['permission-command', 'approve', 'words', 'delete'];
  // Keeps the ids whose centre shows the element itself or something inside it. A covered element
  // drops out, and so does one that can't be scrolled into the window.
  const reached = `${JSON.stringify(ids)}.filter((id) => {
    const element = document.getElementById(id);
    element.scrollIntoView();
    const { x, y, width, height } = element.getBoundingClientRect();
    return element.contains(document.elementFromPoint(x + width / 2, y + height / 2));
  })`;
  expect(await evaluate(reached)).toEqual(ids);
});

test('each step is drawn once, in order, and the end stays visible while it is being read', async () => {
  page = await openCodingPage(newTestFolder());
  const { program, push, until, evaluate } = page;
  const all = steps(
    { type: 'message', text: '<i>Hello</i>' },
    lookup('search_jira'),
    lookup('search_confluence'),
    { type: 'command', cmd: 'npm test', exitCode: 124, outputHead: 'slow' },
    { type: 'command', cmd: 'npm test | tail', exitCode: 0, pipeStatus: [1, 0], outputHead: '' },
    { type: 'command', cmd: 'npm test; ls', exitCode: 0, outputHead: '' },
    lookup('search_jira'),
    {
      type: 'diff_block',
      file: 'a.ts',
      source: 'write',
      created: true,
      oldString: 'x',
      newString: 'b\nc',
      truncatedLines: 2,
    },
    { type: 'diff_block', file: 'yarn.lock', source: 'bash', summary: 'yarn.lock +3 −1' },
    { type: 'question', question: 'Which one?', answer: 'That' },
    { type: 'commit', message: 'Done', sha: '1a2b3c4', files: 1 },
  );
  program.views.push(viewOf({ events: all.slice(0, 2) }));
  push({ type: 'sessions' });
  await until(`document.querySelector('#sessions button')`);
  await evaluate(`document.querySelector('#sessions button').click()`);
  await until(`document.querySelectorAll('#steps li').length === 2`);
  // These steps arrive one by one, then one for another session, and then the whole list again.
  // None of the repeated steps may be drawn twice.
  for (const event of all.slice(2)) push({ type: 'session', ref: 's1', event });
  push({ type: 'session', ref: 's2', event: all[0]! });
  program.views[0] = viewOf({ events: all });
  push({ type: 'sessions' });
  // Eleven steps make ten entries, because the two lookups in a row share one.
  await until(`document.querySelectorAll('#steps > ol > li').length === 10`);
  // Steps have no text until the browser has laid them out.
  await until(`document.querySelector('#steps > ol > li > div').innerText !== ''`);
  // A pipe counts as failed if an earlier command in it failed: `[1, 0]` gives exit 1 although the
  // exit code is 0. A lookup on its own keeps its query, and a new file shows no removed lines.
  expect(
    await evaluate(
      `Array.from(document.querySelectorAll('#steps > ol > li > div'), (step) => step.innerText)`,
    ),
  ).toEqual([
    '<i>Hello</i>',
    'Checked 2 sources',
    'npm test (exit 124)',
    'npm test | tail (exit 1)',
    'npm test; ls',
    'search_jira: retries',
    'a.ts (new)\n+b\n+c\n… +2 more lines',
    'yarn.lock +3 −1',
    'Which one?\n↳ That',
    'Committed 1a2b3c4: Done (1 file)',
  ]);

  // The first condition rules out a timeline that hasn't scrolled at all, and the tolerance of 2
  // pixels allows for rounding.
  const isAtEnd = `(() => {
    const { scrollHeight, scrollTop, clientHeight } = document.querySelector('#timeline');
    return scrollTop > 0 && scrollHeight - scrollTop - clientHeight < 2;
  })()`;
  // Continues after the last step, so the first message pushed is number 12.
  let seq = all.length;
  const pushMessage = async () => {
    seq += 1;
    const text = `Story ${seq}. `.repeat(400);
    push({ type: 'session', ref: 's1', event: { type: 'message', text, seq, at: '' } });
    await until(`document.querySelector('#steps').innerText.includes('Story ${seq}.')`);
  };
  /** The page notices this with its next frame. */
  const scrollTo = (top: string) =>
    evaluate(`new Promise((done) => {
      const timeline = document.querySelector('#timeline');
      timeline.addEventListener('scroll', () => done(), { once: true });
      timeline.scrollTop = ${top};
    })`);
  await pushMessage();
  await pushMessage();
  await until(isAtEnd);
  // A question takes up some of the space.
  program.views[0] = viewOf({ events: all, question: { id: 'q1', text: 'Which one?' } });
  push({ type: 'sessions' });
  await until(`document.querySelector('#question').checkVisibility()`);
  await until(isAtEnd);
  await scrollTo('100');
  await pushMessage();
  // There is nothing to wait for when the position should stay the same, so this gives the page
  // time to move it wrongly.
  await evaluate(`new Promise((done) => setTimeout(done, 100))`);
  expect(await evaluate(`document.querySelector('#timeline').scrollTop`)).toBe(100);
  // Back at the end, the timeline follows new steps again.
  await scrollTo('timeline.scrollHeight');
  await pushMessage();
  await until(isAtEnd);
});
