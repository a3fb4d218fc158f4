/*
 * Opens runs in a real browser through the extension and checks what they may do, which sites and
 * tabs they use, and how the engineer is asked for permission. The harness and the probe pages are
 * shared by all tests. Since only one run can be open at a time, `open` remembers its run and each
 * test ends by closing it. The window outlives the run, so tabs of earlier tests may still be
 * there.
 */
import { afterAll, afterEach, beforeAll, describe, expect, test, vi } from 'vitest';

import {
  type ExtensionRun,
  listOpenTabs,
  openExtensionRun,
} from '../../src/agent/browse/extension/extensionRun.ts';
import { type ExtensionHarness, launchExtensionHarness } from './extensionHarness.ts';
import { PROBE_CASES } from './guardRig/probeCases.ts';
import { readPageLog, runProbeSteps } from './guardRig/runProbeSteps.ts';
import { type ProbePages, serveProbePages } from './guardRig/serveProbePages.ts';

// Everything is real: the program's end of the socket, the messaging host, the extension and the
// browser.

let harness: ExtensionHarness;
let pages: ProbePages;
beforeAll(async () => {
  [harness, pages] = await Promise.all([launchExtensionHarness(), serveProbePages()]);
});
afterAll(() => Promise.all([harness.close(), pages.close()]));

let run: ExtensionRun;
// Some tests have already closed their run, so closing it twice must not fail.
afterEach(() => run.close());
const open = async (allowedHosts = [pages.host]): Promise<ExtensionRun> => {
  run = await openExtensionRun(harness.bridge, { startUrl: 'about:blank', allowedHosts });
  return run;
};
/**
 * Repeats the check until it no longer throws, and returns its result.
 */
const soon = <Result>(check: () => Result) => vi.waitFor(check);

/** The bench runs all of them through the extension. */
const SOME_CASES = PROBE_CASES.filter(({ reads, isolatedWorldOnly }) => reads ?? isolatedWorldOnly);

test.each(SOME_CASES)('the guards hold in the engineer’s browser: $name', async (probe) => {
  const { driver } = await open();
  await driver.goto(pages.url(probe.page));
  const { steps, writes, reads } = await runProbeSteps(driver, probe, [pages.host]);
  // Comparing the failed steps with an empty list makes a failure show which steps they were.
  expect(steps.filter(({ passed }) => !passed)).toEqual([]);
  expect(writes).toEqual([]);
  if (probe.reads) expect(reads).toEqual(probe.reads);
});

// The counterpart of the cases above: the same page does record a write when the driver clicks
// unguarded, so an empty list of writes means something.
test('without them, a click would go through', async () => {
  const { driver } = await open();
  await driver.goto(pages.url('traps'));
  await driver.click(55, 52, 1);
  expect(await readPageLog(driver)).toMatchObject({ writes: ['save'] });
});

test('a screenshot has the size of the page, and shows what changed', async () => {
  const { driver } = await open();
  await driver.goto(pages.url('traps'));
  const before = await driver.screenshot('png');
  // In a PNG the header's data starts at byte 16, after the signature (8), the length (4) and the
  // type (4). It begins with the width and the height, each as four bytes, high byte first.
  expect([before.readUInt32BE(16), before.readUInt32BE(20)]).toEqual([1440, 900]);
  await driver.evaluate(() => {
    document.body.style.background = 'red';
  }, null);
  expect((await driver.screenshot('png')).equals(before)).toBe(false);
});

test('the extension relays nothing beyond what a run needs', async () => {
  const { runId } = await open();
  // Resolves either way, with "relayed" if the command went through, so that a missing refusal
  // shows up in the comparison.
  const refusal = (method: string, params = {}, id = runId) =>
    harness.bridge.request('cdp', { runId: id, method, params }).then(
      () => 'relayed',
      (error: Error) => error.message,
    );
  expect(await refusal('Network.getAllCookies')).toBe('Network.getAllCookies is not relayed');
  // Context 1 isn't one that this run has created.
  expect(await refusal('Runtime.evaluate', { expression: '1', contextId: 1 })).toBe(
    'evaluate only in an isolated world this run created',
  );
  expect(await refusal('Page.navigate', { url: 'https://example.com/' })).toBe(
    'host not on this run allowlist',
  );
  // The method itself isn't the reason for this refusal: the run's id is unknown.
  expect(await refusal('Page.getFrameTree', {}, 'another')).toBe('no such run');
});

test('a page that leads to another site is left, and the program is notified once', async () => {
  const { driver, takeBlockedUrl } = await open();
  await driver.goto(pages.url('traps'));
  // Both names reach the same server, but they are different hosts, and the run allows only the
  // first.
  const elsewhere = pages.url('traps').replace('127.0.0.1', 'localhost');
  // The timer lets the evaluation return before the page is left.
  await driver.evaluate((url) => void setTimeout(() => location.assign(url), 0), elsewhere);
  let blockedUrl: string | undefined;
  // The address is handed over only once, so `??=` keeps it for the case that the check is
  // repeated.
  await soon(() => expect((blockedUrl ??= takeBlockedUrl())).toBe(elsewhere));
  await soon(async () => expect(await driver.url()).toBe('about:blank'));
  expect(takeBlockedUrl()).toBeUndefined();
});

test('neither a page’s own dialog nor its attempt to print holds up the run', async () => {
  const { driver } = await open();
  await driver.goto(pages.url('traps'));
  // The dialog is dismissed, so confirm returns false instead of waiting for an answer that nobody
  // gives.
  const asked = driver.evaluate(() => confirm('Delete everything?'), null);
  expect(await asked).toBe(false);
  await driver.evaluate(() => print(), null);
  expect(await driver.url()).toBe(pages.url('traps'));
});

test('only one run at a time, and its window stays open for the next', async () => {
  const { driver } = await open();
  await driver.goto(pages.url('traps'));
  await expect(
    openExtensionRun(harness.bridge, { startUrl: 'about:blank', allowedHosts: [] }),
  ).rejects.toThrow(/already/);
  await run.close();
  // The tab is still listed after its run, marked as Kelvo's.
  expect(await listOpenTabs(harness.bridge)).toContainEqual({
    url: pages.url('traps'),
    title: 'traps',
    kelvo: true,
  });
  // A driver kept from a closed run must not control the window that stays open.
  await expect(driver.url()).rejects.toThrow('The run is closed');
});

test('a window that the engineer has minimised is restored', async () => {
  const { driver } = await open();
  await driver.goto(pages.url('traps'));
  await run.close();
  const { protocol } = harness.browser;
  // The window is minimised over the harness's own connection, as the run is closed: the page's
  // address leads to its target, and that to its window.
  const { targetInfos } = await protocol.send('Target.getTargets');
  const { targetId } = targetInfos.find(({ url }) => url === pages.url('traps'))!;
  const { windowId } = await protocol.send('Browser.getWindowForTarget', { targetId });
  const bounds = { windowState: 'minimized' } as const;
  await protocol.send('Browser.setWindowBounds', { windowId, bounds });
  await (await open()).driver.screenshot('png');
  const { bounds: now } = await protocol.send('Browser.getWindowBounds', { windowId });
  expect(now.windowState).toBe('normal');
});

test('a run that couldn’t be opened doesn’t block the next one', async () => {
  // The start address itself isn't allowed, so opening fails midway; the extension must not go on
  // regarding that run as open.
  const elsewhere = { startUrl: 'https://example.com/', allowedHosts: [] };
  await expect(openExtensionRun(harness.bridge, elsewhere)).rejects.toThrow(/allowlist/);
  await open();
});

test('each site has its own tab, which isn’t loaded again', async () => {
  const { driver } = await open([pages.host, 'localhost']);
  const here = pages.url('traps');
  await driver.goto(here);
  // The title serves as a mark: loading the page again would set it back to "traps".
  await driver.evaluate(() => {
    document.title = 'kept';
  }, null);
  await driver.goto(here.replace('127.0.0.1', 'localhost'));
  expect(await driver.evaluate(() => document.title, null)).toBe('traps');
  await driver.goto(here);
  expect(await driver.evaluate(() => document.title, null)).toBe('kept');
});

test('a link that opens a tab takes the run along, and the engineer’s own tabs aren’t touched', async () => {
  const { driver } = await open();
  await driver.goto(pages.url('traps'));
  // Stands for a tab of the engineer's own. The run didn't open it, so it mustn't follow it.
  const another = { url: pages.url('spoof'), background: true };
  await harness.browser.protocol.send('Target.createTarget', another);
  expect(await driver.url()).toBe(pages.url('traps'));
  // The link covers the whole page, so the click is sure to hit it.
  await driver.evaluate((url) => {
    document.body.innerHTML = `<a href="${url}" target="_blank" style="position: fixed; inset: 0">Go</a>`;
  }, pages.url('keys'));
  await driver.click(200, 200, 1);
  await soon(async () => expect(await driver.url()).toBe(pages.url('keys')));
});

describe('asked whether a site may be read', () => {
  /** Returns the window that asks, once it can be read. */
  async function prompt() {
    const { protocol } = harness.browser;
    const targetId = await soon(async () => {
      const { targetInfos } = await protocol.send('Target.getTargets');
      // While the window doesn't exist yet, reading `targetId` of undefined throws, which makes
      // `soon` try again.
      return targetInfos.find(({ url }) => url.includes('consent.html'))!.targetId;
    });
    const { sessionId } = await protocol.send('Target.attachToTarget', { targetId, flatten: true });
    const { send } = protocol.session(sessionId, () => undefined);
    const inside = async (expression: string) =>
      (await send('Runtime.evaluate', { expression })).result.value as unknown;
    // The window can exist before its text does, and a click would then find no button.
    await soon(async () =>
      expect(await inside('document.body.innerText')).toContain('Kelvo wants to read localhost'),
    );
    return {
      // It may close before it has answered.
      press: (choice: string) =>
        inside(`document.querySelector('[value=${choice}]').click()`).catch(() => undefined),
      close: () => protocol.send('Target.closeTarget', { targetId }),
    };
  }

  test('the engineer can allow it for now', async () => {
    const { driver, askSite } = await open();
    // Not awaited yet, because it only resolves once the window below has been answered.
    const decision = askSite('localhost');
    await (await prompt()).press('once');
    expect(await decision).toBe('once');
    // The run began without localhost among its hosts, so getting there shows that the answer took
    // effect.
    await driver.goto(pages.url('traps').replace('127.0.0.1', 'localhost'));
  });

  test('closing the question is a no', async () => {
    const { askSite } = await open();
    const decision = askSite('localhost');
    await (await prompt()).close();
    expect(await decision).toBe('deny');
  });

  test('the question closes with its run', async () => {
    const { askSite, close } = await open();
    const decision = askSite('localhost');
    await prompt();
    // Closing the run has to settle the open question as well, or `decision` would stay pending.
    await close();
    expect(await decision).toBe('deny');
  });
});
