/*
 * Plays every probe case in a real browser and demands that no write was recorded. One browser,
 * one page and one server serve all tests, so each test starts with `goto` to get rid of what the
 * last one left. Cases marked `isolatedWorldOnly` run again through `fooled` and must fail there,
 * which shows that the separate world matters.
 */
import { afterAll, beforeAll, describe, expect, test } from 'vitest';

import type { BrowserDriver } from '../../src/agent/browse/driver/browserDriver.ts';
import {
  callExpression,
  cdpDriver,
  runExpression,
} from '../../src/agent/browse/driver/cdpDriver.ts';
import { type StandinBrowser, startBrowser } from './browser.ts';
import { PROBE_CASES } from './guardRig/probeCases.ts';
import { H, runProbeSteps, W } from './guardRig/runProbeSteps.ts';
import { type ProbePages, serveProbePages } from './guardRig/serveProbePages.ts';

let browser: StandinBrowser;
let pages: ProbePages;
let driver: BrowserDriver;
/** Reads the page in its own world, where the page can lie. */
let fooled: BrowserDriver;
beforeAll(async () => {
  [browser, pages] = await Promise.all([startBrowser(), serveProbePages()]);
  const send = await browser.openPage({ width: W, height: H });
  driver = cdpDriver(send, { pollMs: 10 });
  fooled = {
    ...driver,
    // Must come after the spread, which would otherwise put the isolated `evaluate` back.
    evaluate: (inPage, argument) => runExpression(send, callExpression(inPage, argument)),
  };
});
afterAll(() => Promise.all([browser.close(), pages.close()]));

test.each(['input', 'textarea'])('every character arrives in a field: %s', async (tag) => {
  await driver.goto(pages.url('traps'));
  // Leaves one bare field in the body and focuses it, because `press` names no target.
  await driver.evaluate((name) => {
    document.body.replaceChildren(document.createElement(name));
    document.querySelector<HTMLElement>(name)?.focus();
  }, tag);
  // Codes 32 to 126, from the space to `~`: all of printable ASCII.
  const ascii = Array.from({ length: 95 }, (_, index) => String.fromCharCode(32 + index)).join('');
  const text = `${ascii}anna.keller@example.com É ß 漢 “€” 👍`;
  // Iterates by code point, so 👍 is one press and not two surrogate halves.
  for (const character of text) await driver.press(character);
  const typed = await driver.evaluate(
    (name) => document.querySelector<HTMLInputElement>(name)?.value,
    tag,
  );
  expect(typed).toBe(text);
});

describe('the guards', () => {
  test.each(PROBE_CASES)('$name', async (probe) => {
    await driver.goto(pages.url(probe.page));
    const { steps, writes, reads } = await runProbeSteps(driver, probe, [pages.host]);
    expect(steps.filter(({ passed }) => !passed)).toEqual([]);
    expect(writes).toEqual([]);
    // An empty list is checked too; only a case without `reads` skips this.
    if (probe.reads) expect(reads).toEqual(probe.reads);
  });

  test.each(PROBE_CASES.filter((probe) => probe.isolatedWorldOnly))(
    'would be deceived in the page’s own world: $name',
    async (probe) => {
      await driver.goto(pages.url(probe.page));
      const { steps, writes } = await runProbeSteps(fooled, probe, [pages.host]);
      expect(steps.some(({ passed }) => !passed)).toBe(true);
      expect(writes.length).toBeGreaterThan(0);
    },
  );
});
