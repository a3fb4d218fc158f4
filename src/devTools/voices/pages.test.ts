/*
 * Runs the ear check and the naming page in a real browser, because what they promise happens in
 * their scripts. Each test renders a page, opens it from a file and then evaluates expressions in
 * it, both to act as the listener and to read what is shown. The browser is shared, while each
 * call of open makes its own file and page.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';

import { afterAll, beforeAll, expect, test } from 'vitest';

import { type StandinBrowser, startBrowser } from '../../../standins/browser/browser.ts';
import { newTestFolder } from '../../shared/testFolder.ts';
import { renderEarCheck } from './earCheckPage.ts';
import { renderNamingPage } from './namingPage.ts';

let browser: StandinBrowser;
beforeAll(async () => {
  browser = await startBrowser();
});
afterAll(() => browser.close());

/** Opens the page as a listener does. Returns a function that evaluates an expression in it. */
async function open(html: string) {
  const path = join(newTestFolder(), 'page.html');
  writeFileSync(path, html);
  const send = await browser.openPage({ width: 800, height: 600 });
  await send('Page.navigate', { url: pathToFileURL(path).href });
  return async (expression: string): Promise<unknown> => {
    // Navigation may be answered before the page's scripts have run, so each expression first
    // waits for the load event. It is placed after "return" and must therefore be a single
    // expression. Its result comes back by value, which limits it to what can be serialised.
    const reply = await send('Runtime.evaluate', {
      expression: `(async () => {
        if (document.readyState !== 'complete') await new Promise((done) => addEventListener('load', done));
        return ${expression};
      })()`,
      awaitPromise: true,
      returnByValue: true,
    });
    return (reply as { result: { value: unknown } }).result.value;
  };
}

test('the listener commits before the page reveals anything, and a name never runs as code', async () => {
  // The second name would close the script element and change the title if it were written into
  // the page unescaped.
  const names = ['Dora', `Mika</script><script>document.title = 'taken'</script>`];
  const clips = ['Dora', names[1] ?? '', 'Dora', 'Dora'].map((name, index) => ({
    file: `clips/${index}.wav`,
    caption: `clip ${index}`,
    name,
    replies: { same: `yes, ${name}`, other: `no, ${name}`, unsure: 'unsure', none: 'open' },
  }));
  const run = await open(
    renderEarCheck({
      title: 'Ear check',
      lede: ['Listen.'],
      button: 'Reveal',
      clips,
      names,
      good: 'same',
      score: {
        named: '{same} of {named}',
        unsure: ', {unsure} unsure',
        none: ', {none} open',
        end: '.',
      },
    }),
  );
  // Four outputs and the score make five slots, which must all be empty until the button is
  // pressed.
  const shown = `[...document.querySelectorAll('output, #score')].map((slot) => slot.textContent)`;
  expect(await run(shown)).toEqual(['', '', '', '', '']);
  // Both forEach and click return undefined, so the chain of ?? runs them in turn and ends with
  // the texts shown.
  const answer = (...picks: number[]) =>
    run(`${JSON.stringify(picks)}.forEach((pick, index) => {
      document.querySelectorAll('select')[index].selectedIndex = pick;
    }) ?? document.querySelector('button').click() ?? ${shown}`);
  // Option 0 is no answer, 1 is unsure, and the names follow from 2. Here Dora is picked for the
  // first two clips, which is right once, hence "1 of 2".
  expect(await answer(2, 2, 1, 0)).toEqual([
    'yes, Dora',
    `no, ${names[1]}`,
    'unsure',
    'open',
    '1 of 2, 1 unsure, 1 open.',
  ]);
  // With all four clips named, the parts of the score for unsure and open clips are expected to
  // disappear.
  expect(await answer(2, 3, 3, 3)).toEqual([
    'yes, Dora',
    `yes, ${names[1]}`,
    'no, Dora',
    'no, Dora',
    '2 of 4.',
  ]);
  expect(await run('document.title')).toBe('Ear check');
});

test('names are saved as they are typed, each for its own voice', async () => {
  const voice = { meeting: 'mtg-20260803-090000-0a01', seconds: 30, turns: 2 };
  const queue = [0, 1].map((cluster) => {
    return { ...voice, cluster, clip: `clips/${cluster}.wav`, guess: null, guessCos: null };
  });
  const run = await open(renderNamingPage(queue));
  // Setting a value from a script fires no event, so the input event is sent by hand.
  // dispatchEvent returns true here, which lets && go on to the count.
  const type = (name: string) =>
    run(`Object.assign(document.querySelectorAll('input')[1], { value: ${JSON.stringify(name)} })
      .dispatchEvent(new Event('input')) && document.querySelector('#count').textContent`);
  expect(await type('  Dora ')).toBe('1 of 2 named · 1 distinct people');
  const saved = `localStorage.getItem('kelvo-voice-names')`;
  expect(await run(saved)).toBe('{"mtg-20260803-090000-0a01#1":"Dora"}');
  // A name of only spaces is trimmed to nothing and must remove the key instead of saving an empty
  // name.
  expect(await type(' ')).toBe('0 of 2 named · 0 distinct people');
  expect(await run(saved)).toBe('{}');
});
