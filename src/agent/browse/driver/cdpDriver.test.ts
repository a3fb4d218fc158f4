/*
 * Tests the driver against a `send` function that records commands and returns prepared answers.
 * This shows both which commands go out, in which order, and how the driver reacts to failures of
 * the page.
 */
import { expect, test } from 'vitest';

import { cdpDriver, type SendCommand } from './cdpDriver.ts';

/** Returns a page that answers like this, and a list of the commands it received. */
function page(answers: Partial<Record<string, unknown>> = {}) {
  const sent: Record<string, unknown>[] = [];
  const send = (name: string, params: Record<string, unknown> = {}) => {
    // Key events are recorded without the command's name, so that their fields can be compared
    // directly.
    sent.push(name === 'Input.dispatchKeyEvent' ? params : { name, ...params });
    const answer = answers[name];
    // An answer given as a function runs anew for every command, so it can reject each time.
    // Commands without an answer get an empty object.
    return Promise.resolve(typeof answer === 'function' ? answer() : (answer ?? {}));
  };
  const driver = cdpDriver(send as unknown as SendCommand, { pollMs: 1, navTimeoutMs: 40 });
  return { driver, sent };
}

// Each event reads as type, key, modifier bits, then quoted text or an editing command. A
// modifier's bit is cleared before its own release, hence the final 0. Space looks like a gap
// because its key is a blank.
test.each<[string, string[]]>([
  ['Meta+a', ['rawKeyDown Meta 4', 'rawKeyDown a 4 selectAll', 'keyUp a 4', 'keyUp Meta 0']],
  ['Control+c', ['rawKeyDown Control 2', 'rawKeyDown c 2', 'keyUp c 2', 'keyUp Control 0']],
  ['Shift+Tab', ['rawKeyDown Shift 8', 'rawKeyDown Tab 8', 'keyUp Tab 8', 'keyUp Shift 0']],
  ['Enter', ['keyDown Enter 0 "\\r"', 'keyUp Enter 0']],
  ['Space', ['keyDown   0 " "', 'keyUp   0']],
  ['enter', ['keyDown Enter 0 "\\r"', 'keyUp Enter 0']],
  ['+', ['keyDown + 0 "+"', 'keyUp + 0']],
  ['Control++', ['rawKeyDown Control 2', 'rawKeyDown + 2', 'keyUp + 2', 'keyUp Control 0']],
])('pressing %s sends its key events', async (chord, events) => {
  const { driver, sent } = page();
  await driver.press(chord);
  const sentEvents = sent.map(({ type, key, modifiers, text, commands = [] }) =>
    [type, key, modifiers, ...(text ? [JSON.stringify(text)] : []), ...(commands as [])].join(' '),
  );
  expect(sentEvents).toEqual(events);
});

test.each(['F2', 'Return', 'a+b', 'Hyper+a'])('%s can’t be pressed', async (chord) => {
  const { driver, sent } = page();
  await expect(driver.press(chord)).rejects.toThrow();
  // All events of a chord are built before the first is sent, so a bad chord leaves no key held
  // down.
  expect(sent).toEqual([]);
});

test('a page that never finishes loading, or can’t be opened, is reported', async () => {
  // Each failed read counts as still loading, so the driver keeps polling until the 40 ms are
  // over.
  const stuck = page({ 'Page.getFrameTree': () => Promise.reject(new Error('swapping')) });
  await expect(stuck.driver.goto('https://a.test')).rejects.toThrow(
    'navigation timed out after 40ms',
  );
  const refused = page({ 'Page.navigate': { errorText: 'net::ERR_ABORTED' } });
  await expect(refused.driver.goto('https://a.test')).rejects.toThrow(
    'navigate failed: net::ERR_ABORTED',
  );
});

test('going back from the first page or forward from the last does nothing', async () => {
  // With a single entry at index 0, both neighbours, -1 and 1, are missing.
  const entries = [{ id: 7, url: 'https://a.test/' }];
  const { driver, sent } = page({ 'Page.getNavigationHistory': { currentIndex: 0, entries } });
  await driver.back();
  await driver.forward();
  expect(await driver.url()).toBe('https://a.test/');
  expect(sent.some(({ name }) => name === 'Page.navigateToHistoryEntry')).toBe(false);
});
