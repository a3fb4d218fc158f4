/**
 * The page's cards in a real window. Their store is the program's own, but the test controls their
 * runs.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

import { registerCardCorrectionIpc, registerCardStoreIpc } from '../src/agent/cards/channels.ts';
import type { SurfacingStep } from '../src/agent/surfacing/surfacingEvents.ts';
import type { MessageRouter } from '../src/bridge/router.ts';
import { openDatabase } from '../src/data/memory/database.ts';
import { createLocalStore } from '../src/data/memory/localStore.ts';
import type { MemoryManager } from '../src/data/memory/memoryManager.ts';
import { getProjectMemory } from '../src/data/memory/projectMemory.ts';
import type { UnknownRecord } from '../src/shared/input.ts';
import type { ShellPage } from '../src/shell/types.ts';
import { wavFile } from './page/capture/wav.ts';
import { startWebServer, type WebServer } from './server.ts';
import { openTestWindow } from './testWindow.ts';

const TOPIC = 'Longer delay or idempotency key';
/**
 * The first item carries both Markdown and HTML: the stars must become bold text, while the tag
 * must appear as plain characters. The source `repo` is shown to the user as “code”.
 */
const CARD = {
  type: 'comparison',
  title: 'Idempotency key or longer delay',
  sections: [
    { heading: 'The choice', items: ['**A key** removes the cause. <img src=x>'], source: 'jira' },
    { heading: 'Why', items: ['The worker tries again after 10 s.'], source: 'repo' },
  ],
} as const;

/** A run that the page requested. */
interface Run {
  readonly request: UnknownRecord;
  /**
   * Sends the steps to the page in the given order, under the request's own id.
   */
  report(...steps: SurfacingStep[]): void;
  /** Reports the last step and answers the request. */
  end(card?: object): void;
}

/**
 * Server and window are made anew for each test, so cards, runs and the stored memory don't leak
 * from one test into the next.
 */
let server: WebServer;
let page: Awaited<ReturnType<typeof startMeeting>>;
beforeEach(async () => {
  server = await startWebServer({
    port: 0,
    sampleMeeting: wavFile(new Int16Array(60 * 32_000).fill(900)),
    preparedVendors: () => ['Google'],
  });
  page = await startMeeting();
});
// The window goes first, while the server it talks to still runs.
afterEach(async () => {
  await page.close();
  await server.close();
});

/** Signs in and plays a meeting. Each run for a card waits in `runs`. */
async function startMeeting() {
  const store = createLocalStore(openDatabase(':memory:'));
  // Whatever user is asked for, the same store comes back, which lets a test look into the
  // database that the page writes to. The cast hides that `forUser` is the one method here.
  const manager = { forUser: async () => ({ db: store.db, store }) } as unknown as MemoryManager;
  // Both lists grow in the order of the requests and are never emptied, so tests wait for a length
  // and then take an entry by its index.
  const runs: Run[] = [];
  const questions: { request: UnknownRecord; answer: (reply: object) => void }[] = [];
  const window = await openTestWindow(server, (router) => {
    const cards = router as unknown as MessageRouter;
    registerCardStoreIpc(cards, { manager });
    registerCardCorrectionIpc(cards, { manager });
    router.handle('memory:status', () => ({ ok: true, ...store.count() }));
    router.handle('projectMemory:get', () => ({ ok: true, data: getProjectMemory(store) }));
    router.handle('asr-config:get', () => ({ windowMs: 60_000 }));
    router.handle('keys:status', () => ({ services: ['google', 'jira'], secure: true }));
    router.handle('keys:validate', () => ({ ok: true }));
    router.handle('provider:get', () => ({ provider: 'google' }));
    router.handle('meetings:list', () => ({ ok: true, meetings: [] }));
    // The recording isn't recognised: any window gives this one utterance, dated to the window's
    // start.
    router.handle('live-asr:window', (_event, { windowStartMs: tsMs }) => ({
      ok: true,
      utterances: [{ speaker: 'Priya', text: 'Hello.', isZarn: false, tsMs }],
    }));
    // Runs that the meeting starts and runs that the user asks for share one list. They differ in
    // the channel of their events and in the prefix of their card ids.
    for (const kind of ['live-surface', 'ask-kelvo'] as const) {
      router.handle(`${kind}:run`, ({ sender }, request: UnknownRecord) =>
        waitingRun(sender, kind, request),
      );
    }
    // The request stays open until the test calls `answer`, so a test can do other things in the
    // page while an answer is under way.
    router.handle(
      'card-chat:run',
      (_event, request: UnknownRecord) =>
        new Promise((answer) => questions.push({ request, answer })),
    );
  });

  // The handlers above use this constant before its declaration. That works because a run is
  // requested after `openTestWindow` has returned; an earlier request would meet an uninitialised
  // constant and throw.
  const waitingRun = (sender: ShellPage, kind: string, request: UnknownRecord) =>
    new Promise((answer) => {
      const { requestId } = request;
      const report: Run['report'] = (...steps) => {
        for (const step of steps) {
          // The step is spread last, so a timestamp of its own would win over the current time.
          const event = { timestamp: Date.now(), ...step };
          sender.send(`${kind}:event`, { requestId, event });
        }
      };
      runs.push({
        request,
        report,
        // Without a card, the run completes with no data, as when there is nothing to add. A test
        // may call this repeatedly: each call sends another `complete` event for the same card,
        // while the request keeps its first answer, because a promise settles once.
        end(card) {
          // For a request with the id 7, a question of the user gives `ask_7` and a run of the
          // meeting `srf_7`.
          const cardId = `${kind === 'ask-kelvo' ? 'ask' : 'srf'}_${String(requestId)}`;
          const data = card && ({ card, cardId } as never);
          report(data ? { type: 'complete', data } : { type: 'complete' });
          answer({ ok: true, topicDetected: data !== undefined });
        },
      });
    });

  const { evaluate, until } = window;
  await window.signIn();
  // The form is submitted as it stands, so the sample has to be the chosen source by then.
  await until(`document.querySelector('.start input[value=sample]')?.checked`);
  await evaluate(`document.querySelector('.start').requestSubmit()`);
  /** The run for the start of the meeting. */
  await vi.waitFor(() => expect(runs).toHaveLength(1));
  return {
    ...window,
    store,
    runs,
    questions,
    /** Types into the visible ask line. */
    async ask(question: string) {
      // The document can hold several ask lines, of which hidden ones must not be filled in.
      // `JSON.stringify` makes the question a valid literal in the page's script, whatever quotes
      // or line breaks it contains.
      await evaluate(`(() => {
        const line = [...document.querySelectorAll('.ask')].find((one) => one.checkVisibility());
        line.querySelector('textarea').value = ${JSON.stringify(question)};
        line.requestSubmit();
      })()`);
    },
    /** Asks Kelvo and returns the run. */
    async askForCard(question: string): Promise<Run> {
      // The count from before the question tells the new run from those that already wait. As the
      // method uses `this`, it has to be called on the returned object and can't be destructured
      // like `evaluate`.
      const count = runs.length;
      await this.ask(question);
      await vi.waitFor(() => expect(runs).toHaveLength(count + 1));
      return runs.at(-1)!;
    },
    /** A card counts as seen once it has been drawn where it is. */
    drawn: () =>
      evaluate(`new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)))`),
    // The event goes to the focused element and bubbles, so handlers further up hear it. Being
    // made by a script, it triggers the page's own handlers but not what the browser itself does
    // for a key.
    press: (key: string) =>
      evaluate(`document.activeElement.dispatchEvent(
        new KeyboardEvent('keydown', { key: '${key}', bubbles: true }))`),
    // Takes the first match and fails if there is none. The selector lands between single quotes,
    // so it can't contain any.
    textOf: (selector: string) => evaluate(`document.querySelector('${selector}').innerText`),
  };
}

// One long story: later steps rely on the card, the conversation and the correction that earlier
// ones leave behind.
test('a topic becomes a card in its place, can be asked about and corrected, and survives a restart', async () => {
  const { evaluate, until, store, questions } = page;
  const [run] = page.runs;
  run!.report({ type: 'topic_detected', data: { topic: TOPIC, triggerPhrase: 'A key, or wait?' } });
  await until(`document.querySelector('.finding.gathering')`);
  const height = () => evaluate(`document.querySelector('.finding').offsetHeight`);
  // Measured while the card is still gathering and compared once it is filled: a card that grew
  // would push away what the user is reading.
  const before = await height();
  expect(await page.textOf('.finding')).toMatch(
    /A key, or wait\?.+Looking in Jira, Confluence and past meetings/s,
  );
  run!.end(CARD);
  await until(`!document.querySelector('.gathering')`);
  expect(await height()).toBe(before);
  // `innerText` contains `<img` only if the tag arrived as text; a real image element would leave
  // no such characters.
  expect(await page.textOf('.finding')).toMatch(/A key removes .+<img.+From Jira and code/s);
  await until(`document.querySelector('.announced').innerText.includes('New card: ${CARD.title}')`);

  // Visits the project page while it has nothing to show, so that the later visit proves that it
  // takes up the correction.
  await evaluate(`location.hash = 'project'`);
  await until(`document.querySelector('.project .quiet')`);
  await evaluate(`location.hash = 'live'`);

  // The whole card is its link.
  await evaluate(`(() => {
    const { x, y } = document.querySelector('.finding .points li strong').getBoundingClientRect();
    document.elementFromPoint(x + 2, y + 2).click();
  })()`);
  await until(`document.querySelector('.opened')?.checkVisibility()`);
  await page.ask('Which orders?');
  await vi.waitFor(() => expect(questions).toHaveLength(1));
  // The question goes out together with the card it is about, including the phrase that triggered
  // it, which reached the page with `topic_detected`.
  expect(questions[0]!.request).toMatchObject({
    mode: 'thread',
    userMessage: 'Which orders?',
    card: { ...CARD, triggerTranscript: 'A key, or wait?' },
  });
  const message = { content: 'Those with two attempts.', sections: [{ items: ['About forty.'] }] };
  questions[0]!.answer({ ok: true, mode: 'thread', message });
  await until(`document.querySelector('.thread').innerText.includes('About forty.')`);

  // A scripted click doesn't move the focus, so the button is focused first, as it would be for
  // somebody at the keyboard. What happens to the focus when the button goes is checked below.
  await evaluate(`document.querySelector('.opened .row button').focus()`);
  await evaluate(`document.activeElement.click()`);
  await vi.waitFor(() => expect(questions).toHaveLength(2));
  const detail = { sections: [{ items: ['Line 4 sets it.'] }] };
  // Meanwhile, the engineer reads something else, in a small window.
  await evaluate(`document.querySelector('.window').style.height = '300px'`);
  // An expression as text, used twice: with ` = 0` after it to scroll up, and by itself to read
  // the position.
  const top = `[...document.querySelectorAll('.live .scroll')].at(-1).scrollTop`;
  await evaluate(`${top} = 0`);
  questions[1]!.answer({ ok: true, mode: 'detail', detail });
  // The button is gone, so the keyboard continues with the next one.
  await until(`document.activeElement.innerText === 'Correct this'`);
  // Moving the focus normally scrolls its target into view. Here the position has to stay at 0,
  // although the focus went on to another button.
  expect(await evaluate(top)).toBe(0);

  await evaluate(`[...document.querySelectorAll('.opened button')].at(-1).click()`);
  // Types at the focus, so it relies on the click before having moved the focus into the
  // correction's field.
  await evaluate(`document.execCommand('insertText', false, 'It waits 45 s.')`);
  // Unlike `submit()`, this validates the form and fires its `submit` event, which the page's
  // handler needs.
  await evaluate(`document.querySelector('.correct').requestSubmit()`);
  await until(`document.querySelector('.opened .corrected')`);
  expect(getProjectMemory(store).sections.user).toMatchObject([{ content: 'It waits 45 s.' }]);

  await page.press('Escape');
  await until(`document.querySelector('.finding').checkVisibility()`);
  // Closing a card gives the focus back to the link that opened it.
  expect(await evaluate(`document.activeElement.innerText`)).toBe(CARD.title);
  expect(await page.textOf('.gist')).toMatch(/^You corrected this: It waits 45 s\./);

  await evaluate(`location.hash = 'project'`);
  await until(`document.querySelector('.project .group')`);
  // Facts are laid out once they are in view.
  await vi.waitFor(async () =>
    expect(await page.textOf('.project .group')).toMatch(
      /^Corrections\s+It waits 45 s\.\s+.+\s+You corrected a card$/,
    ),
  );
  await evaluate(`location.hash = 'live'`);

  await evaluate(`document.querySelector('.button.stop').focus()`);
  // The click removes the focused button, which by itself would leave the focus on the document's
  // body.
  await evaluate(`document.querySelector('.button.stop').click()`);
  // The button is gone, but the keyboard continues in the same place.
  await until(`document.activeElement.matches('main.live')`);
  await until(`document.querySelector('.turns .turn')`);
  // A screen reader must not talk over the meeting.
  const isReadAloud = `document.querySelector('.turns').closest('[role=log], [role=status], [aria-live]')`;
  // Looks at the transcript and its ancestors, since a live region further out would have it read
  // aloud too.
  expect(await evaluate(`${isReadAloud} !== null`)).toBe(false);
  // Every place shows the same conversation about the card.
  await evaluate(`location.hash = 'meetings'`);
  await until(`document.querySelector('.meetings .facts a')`);
  await evaluate(`document.querySelector('.meetings .facts a').click()`);
  await until(`document.querySelector('.meetings .thread')?.innerText.includes('About forty.')`);
  // Reloading takes the place of a restart: the page's scripts begin anew, while the store and the
  // handlers live on in the test's process.
  await page.load();
  await until(`document.querySelector('.window')`);
  await evaluate(`location.hash = 'meetings'`);
  await until(`document.querySelector('.meetings .facts a')`);
  await evaluate(`document.querySelector('.meetings .facts a').focus()`);
  await evaluate(`document.activeElement.click()`);
  await until(`document.querySelector('.meetings .opened')`);
  expect(await page.textOf('.opened')).toMatch(/removes .+You corrected this: It waits 45 s\./s);

  // A detail that arrives after the card was left doesn't open it again.
  await evaluate(`document.querySelector('.meetings .opened .row button').click()`);
  // The third request in all: the conversation and the first detail made the other two. The answer
  // is held back until the card has been left.
  await vi.waitFor(() => expect(questions).toHaveLength(3));
  await page.press('Escape');
  await until(`!document.querySelector('.meetings .opened').checkVisibility()`);
  expect(await evaluate(`document.activeElement.innerText`)).toBe(CARD.title);
  questions[2]!.answer({ ok: true, mode: 'detail', detail });
  // The closed card is hidden but still in the document, and `textContent` reads hidden text too.
  // Waiting for the detail first gives the next check its meaning: before the arrival, the card
  // would be hidden anyway.
  await until(
    `document.querySelector('.meetings .opened').textContent.includes('Line 4 sets it.')`,
  );
  expect(await evaluate(`document.querySelector('.meetings .opened').checkVisibility()`)).toBe(
    false,
  );
});

test('nothing moves while the user is reading: new cards are counted, and an empty one keeps its place', async () => {
  const { evaluate, until } = page;
  const [run] = page.runs;
  for (const question of ['One?', 'Two?', 'Three?']) {
    (await page.askForCard(question)).end(CARD);
    // Lets the card be drawn, and so counted as seen, before the next question. Otherwise it could
    // add to the count of new cards below.
    await page.drawn();
  }
  await until(`document.querySelectorAll('.finding:not(.gathering)').length === 3`);
  // Somebody who asks sees the end of the list. Then they work in the list.
  await until(`document.querySelector('.live .scroll').scrollTop > 0`);
  // Focus in the list and a position away from its end make up a user who is reading there.
  await evaluate(`document.querySelector('.finding a').focus()`);
  await evaluate(`document.querySelector('.live .scroll').scrollTop = 0`);
  // The meeting's first run has been silent so far. Its topic now adds a fourth card at the end,
  // out of the user's sight.
  run!.report({ type: 'topic_detected', data: { topic: TOPIC } });
  await until(`document.querySelector('.asking .news').checkVisibility()`);
  expect(await page.textOf('.asking .news')).toBe('1 new card');
  expect(await evaluate(`document.querySelector('.live .scroll').scrollTop`)).toBe(0);
  // Ends without a card. The entry has to stay with a short note, because removing it would move
  // the list.
  run!.end();
  await until(
    `document.querySelector('.finding:last-child').innerText.includes('Nothing to add.')`,
  );
  // It leads back from an opened card, and its link works again afterwards.
  const open = () => evaluate(`document.querySelector('.finding a').click()`);
  await open();
  await until(`document.querySelector('.opened')?.checkVisibility()`);
  await evaluate(`document.querySelector('.asking .news').click()`);
  // The run brought no card, so the entry still bears its topic as the title.
  expect(await evaluate(`document.activeElement.innerText`)).toBe(TOPIC);
  await until(`!document.querySelector('.asking .news').checkVisibility()`);
  await open();
  await until(`document.querySelector('.opened').checkVisibility()`);
});

test('a question to the engineer is shown in every place until they have seen its card', async () => {
  const { evaluate, until } = page;
  const [run] = page.runs;
  const notice = `document.querySelector('.callout')`;
  // The apostrophe is a typographic one. A straight one would end the single-quoted literal into
  // which the question is put below.
  const question = 'Who has the duplicates, and can we remove them before Tuesday’s release?';
  // Leaves the live page first, so that the question arrives while its card is out of view.
  await evaluate(`location.hash = 'chat'`);
  run!.report({ type: 'topic_detected', data: { topic: TOPIC, directedQuestion: question } });
  for (const place of ['chat', 'settings']) {
    await evaluate(`location.hash = '${place}'`);
    await until(`${notice}.innerText.includes('${question}') && ${notice}.checkVisibility()`);
  }
  await evaluate(`${notice}.querySelector('a').click()`);
  await until(`document.querySelector('.opened')?.checkVisibility()`);
  expect(await page.textOf('.opened h2')).toBe(question);
  // The notice stays in the document and loses its text, so its emptiness is tested rather than
  // its absence.
  await until(`${notice}.innerText === ''`);
  // Nobody reads these aloud, so they don't become one sentence.
  for (const items of [
    ['Stop it.', 'Wait.', 'Start it.'],
    ['Run this:', '```sh\nstop\nstart\n```'],
  ]) {
    run!.end({ ...CARD, sections: [{ items }] });
    // The rounds have 3 and 2 points, so neither wait can be satisfied by what was there before.
    // The code block counts as one point despite its two lines.
    await until(`document.querySelectorAll('.opened .points li').length === ${items.length}`);
  }
  run!.end(CARD);
  await until(`document.querySelector('.opened .say')`);
  // With a plain sentence, the first item becomes something to say. Its source stands in the line
  // above, and the Markdown stars are gone.
  expect(await page.textOf('.opened .say')).toMatch(
    /^You can say · Jira\nA key removes the cause\./,
  );
  await page.press('Escape');
  await until(`document.querySelector('.finding .say').checkVisibility()`);
  // Content that is cut off makes the scroll size larger than the client size, in width or in
  // height.
  const isWhole = `(({ scrollWidth, clientWidth, scrollHeight, clientHeight }) =>
    scrollWidth <= clientWidth && scrollHeight <= clientHeight)(document.querySelector('.finding h2'))`;
  expect(await evaluate(isWhole)).toBe(true);
});

test('transcript and cards stay scrolled to their ends, however fast they grow, and after zooming', async () => {
  const { evaluate, until } = page;
  // Adds 100 rows with a pause of 3 ms after each, so the list grows for at least 0.3 s, often
  // while the page is still scrolling to an earlier end.
  const grow = `(async () => {
    const list = document.querySelector('.live .turns');
    for (let row = 0; row < 100; row += 1) {
      list.append(Object.assign(document.createElement('p'), { style: 'height: 5rem' }));
      await new Promise((done) => setTimeout(done, 3));
    }
  })()`;
  // `scrollTop` can be a fraction while the two heights are rounded, hence the margin: 8000 -
  // 7399.5 - 600 leaves 0.5, which counts as the end. Requiring a position above 0 rules out a
  // list too short to scroll.
  const isAtEnd = `(() => {
    const { scrollHeight, scrollTop, clientHeight } = document.querySelector('.live .log');
    return scrollTop > 0 && scrollHeight - scrollTop - clientHeight < 2;
  })()`;
  await evaluate(grow);
  await until(isAtEnd);

  // Zooming does both at once.
  await evaluate(`(() => {
    document.querySelector('.window').style.height = '300px';
    document.querySelector('.live .log').scrollTop /= 2;
  })()`);
  await until(isAtEnd);
  // Grows once more, because the position that the zoom changed must not be taken for a user who
  // scrolled up and wants to stay there.
  await evaluate(grow);
  await until(isAtEnd);
  for (const question of ['One?', 'Two?']) {
    (await page.askForCard(question)).end(CARD);
    // There is no room for a whole card, so its beginning is shown.
    await until(`(() => {
      const stage = document.querySelector('.live .scroll').getBoundingClientRect();
      const card = document.querySelector('.finding:last-child');
      const { height, top } = card.getBoundingClientRect();
      const isNew = card.innerText.includes('${question}');
      return isNew && height > stage.height && Math.abs(top - stage.top) < 2;
    })()`);
    await page.drawn();
  }
  // Both cards came into view as they arrived, so none is left to be announced as new.
  await until(`!document.querySelector('.asking .news').checkVisibility()`);
});

test('a title or point that is too long for its card ends with an ellipsis', async () => {
  const [run] = page.runs;
  // The directed question makes the first section the sentence to say, which leaves the second one
  // as the card's points.
  const question = { topic: TOPIC, directedQuestion: 'Can we switch it off?' };
  run!.report({ type: 'topic_detected', data: question });
  const answer = 'Only after the migration. '.repeat(6);
  const point = 'It must not be switched off before the queue is empty. '.repeat(8);
  run!.end({ ...CARD, sections: [{ items: [answer] }, { items: [point] }] });
  await page.until(`document.querySelector('.finding .points li')`);
  // Divides the height of the list by that of a line: 61 px at 20 px a line give 3.05, so room for
  // 3 lines. Rounding absorbs such fractions.
  const hasRoomFor = await page.evaluate(`(() => {
    const point = document.querySelector('.finding .points li');
    return Math.round(point.parentElement.clientHeight / parseFloat(getComputedStyle(point).lineHeight));
  })()`);
  expect(hasRoomFor).toBeGreaterThan(0);
  const lines = `getComputedStyle(document.querySelector('.finding .points li')).webkitLineClamp`;
  // The computed style is a string, and it is `none` without a clamp. A clamp above the room would
  // put the ellipsis out of sight, one below it would waste lines.
  expect(await page.evaluate(lines)).toBe(String(hasRoomFor));

  // Its beginning is on the right.
  await page.ask('هل يمكن إيقافه قبل الترحيل؟ '.repeat(12));
  await page.until(`document.querySelector('.finding [dir=rtl]')`);
  // Text from right to left begins at the right edge, so a title that reaches beyond its parent
  // there loses its first words. One pixel is allowed for rounding.
  const isCutOff = await page.evaluate(`(() => {
    const title = document.querySelector('.finding [dir=rtl]');
    return title.getBoundingClientRect().right > title.parentElement.getBoundingClientRect().right + 1;
  })()`);
  expect(isCutOff).toBe(false);
});

test('a card that arrives while the disk is full is stored once there is room', async () => {
  const { evaluate, until, store } = page;
  // Makes inserts into this one table fail with SQLite's message for a full disk; reading and
  // other tables work as usual.
  store.db.exec(`CREATE TRIGGER full BEFORE INSERT ON surfacing_cards
                 BEGIN SELECT raise(ABORT, 'database or disk is full'); END`);
  // Shortens half a minute for this test.
  await evaluate(`(() => {
    const wait = setTimeout;
    globalThis.setTimeout = (task, ms) => wait(task, ms === 30_000 ? 300 : ms);
  })()`);
  (await page.askForCard('Who has them?')).end(CARD);
  await until(`document.querySelector('.finding:not(.gathering)')`);
  const stored = () => store.db.prepare('SELECT card_id FROM surfacing_cards').all();
  // Long enough for a first attempt at storing, but shorter than the 300 ms to which the page's 30
  // s are cut, so the next attempt comes after the trigger is gone.
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(stored()).toEqual([]);
  store.db.exec('DROP TRIGGER full');
  // Nothing in the page is touched after the trigger is dropped: the card has to be stored by the
  // page's own new attempt.
  await vi.waitFor(() => expect(stored()).toHaveLength(1));
});

test('a failure says why, and the card continues in its place once that is fixed', async () => {
  const { evaluate, until } = page;
  const run = await page.askForCard('How many duplicates?');
  run.report({ type: 'error', data: { errorCode: 'AUTH' } });
  // The `complete` event without data follows the error, and must not replace it with the note
  // that there is nothing to add.
  run.end();
  await until(`document.querySelector('.finding .problem')?.innerText.includes('Google rejected')`);
  expect(await evaluate(`document.querySelector('.finding .button').hash`)).toBe(
    '#settings/models',
  );

  const late = await page.askForCard('Who has them?');
  // An answer is already on the card when the run fails, so the card has to show both the answer
  // and the failure.
  late.report({ type: 'answer_first', data: { answer: 'The warehouse.' } });
  late.report({ type: 'error', data: { errorCode: 'TIMEOUT' } });
  late.end();
  await until(`document.querySelector('.finding:last-child button')?.innerText === 'Ask again'`);
  // The engineer may be saying it right now.
  expect(await page.textOf('.finding:last-child .say')).toContain('The warehouse.');
  await evaluate(`document.querySelector('.finding:last-child button').click()`);
  // Four runs: the one from the meeting's start, the two questions, and the repeated one.
  await vi.waitFor(() => expect(page.runs).toHaveLength(4));
  const again = page.runs.at(-1)!;
  // The request is equal as a whole, its id included. So the new result gets the same card id and
  // fills the failed card instead of adding another.
  expect(again.request).toEqual(late.request);
  again.end(CARD);
  await until(`document.querySelector('.finding:last-child .points')`);

  // On a full disk, the words of a correction stay.
  page.store.db.exec(`CREATE TRIGGER full BEFORE INSERT ON memory_records
                      BEGIN SELECT raise(ABORT, 'database or disk is full'); END`);
  await evaluate(`document.querySelector('.finding:last-child a').click()`);
  await until(`document.querySelector('.opened')?.checkVisibility()`);
  await evaluate(`[...document.querySelectorAll('.opened button')].at(-1).click()`);
  await evaluate(`document.execCommand('insertText', false, 'Priya.')`);
  await evaluate(`document.querySelector('.correct').requestSubmit()`);
  await until(`document.querySelector('.correct .problem').innerText.includes('disk is full')`);
  // The second submission types nothing, so it succeeds only with the words that the form kept
  // from the failed one.
  page.store.db.exec('DROP TRIGGER full');
  await evaluate(`document.querySelector('.correct').requestSubmit()`);
  await until(`document.querySelector('.corrected')?.innerText.includes('Priya.')`);
});
