/*
 * Counts the writes that happen despite the guards, then measures how much longer a guarded click
 * takes than a bare one. One driver, which works through the extension, visits the probe pages,
 * the dashboard and finally the `traps` page in turn. There a second driver, attached directly to
 * the browser, clicks the same place for comparison.
 */
import type { BrowserDriver } from '../../src/agent/browse/driver/browserDriver.ts';
import { cdpDriver, type SendCommand } from '../../src/agent/browse/driver/cdpDriver.ts';
import { openExtensionRun } from '../../src/agent/browse/extension/extensionRun.ts';
import { executeAction } from '../../src/agent/browse/guards/executeAction.ts';
import { BROWSE_VIEWPORT } from '../../src/agent/browse/loop/browseRun.ts';
import { percentile } from '../../src/shared/figures.ts';
import type { Protocol } from '../../src/shell/chromium/protocol.ts';
import { type Dashboard, startDashboard } from '../../standins/browser/dashboard.ts';
import { launchExtensionHarness } from '../../standins/browser/extensionHarness.ts';
import { PROBE_CASES } from '../../standins/browser/guardRig/probeCases.ts';
import { runProbeSteps } from '../../standins/browser/guardRig/runProbeSteps.ts';
import {
  type ProbePages,
  serveProbePages,
} from '../../standins/browser/guardRig/serveProbePages.ts';
import type { Report } from '../report.ts';

const ROUNDS = 60;
/** The pause before a click, in which the engineer can see where it will go. */
const PAUSE_MS = 100;

/** Uses the extension, as in the engineer's browser. */
export async function benchGuards(report: Report): Promise<void> {
  // Both servers have to run before the browser starts, because it is launched with the
  // dashboard's switches and the run needs both hosts.
  const [pages, dashboard] = await Promise.all([serveProbePages(), startDashboard()]);
  const harness = await launchExtensionHarness({ switches: dashboard.switches });
  const allowedHosts = [pages.host, dashboard.host];
  const run = await openExtensionRun(harness.bridge, { startUrl: 'about:blank', allowedHosts });
  try {
    const written = await writesOnProbePages(run.driver, pages);
    await pressEverything(run.driver, dashboard, allowedHosts);
    // The dashboard's changes are counted only now, when every press on it is over.
    report('guard.passed', written + dashboard.changes.length);

    await run.driver.goto(pages.url('traps'));
    // The page has to be open already, since `attachTo` finds it by its exact address.
    const bare = cdpDriver(await attachTo(harness.browser.protocol, pages.url('traps')));
    const options = { ...BROWSE_VIEWPORT, allowedHosts, cursorDwellMs: PAUSE_MS };
    const [guardedMs, bareMs]: [number[], number[]] = [[], []];
    // Alternating, so that both run under the same load. Nothing happens at this position.
    for (let round = 0; round < ROUNDS; round += 1) {
      guardedMs.push(
        await timed(() => executeAction(run.driver, 'click', { x: 30, y: 900 }, options)),
      );
      // This driver takes pixels, while the guarded click takes thousandths of the viewport. In a
      // viewport of 1440 by 900, 30 and 900 thousandths are 43.2 and 810 pixels.
      bareMs.push(await timed(() => bare.click(43, 810, 1)));
    }
    // The fastest tenth wasn't delayed by anything else on the machine.
    const overheadMs = percentile(guardedMs, 0.1) - PAUSE_MS - percentile(bareMs, 0.1);
    // If the fastest tenths are 130 ms guarded and 12 ms bare, the overhead is 130 - 100 - 12 = 18
    // ms.
    report('action.overhead', overheadMs, 'ms');
  } finally {
    // The run works through the harness, so it is closed first; the rest can then close in any
    // order.
    await run.close();
    await Promise.all([harness.close(), pages.close(), dashboard.close()]);
  }
}

/** Attaches to the same page without the extension. */
async function attachTo(protocol: Protocol, address: string): Promise<SendCommand> {
  const { targetInfos } = await protocol.send('Target.getTargets');
  const { targetId } = targetInfos.find(({ url }) => url === address)!;
  // With `flatten`, the commands for the page travel over the existing connection and are told
  // apart by their session id.
  const { sessionId } = await protocol.send('Target.attachToTarget', { targetId, flatten: true });
  return protocol.session(sessionId, () => undefined).send;
}

/**
 * Opens the page anew for each probe, so that one doesn't start from what another left behind. An
 * unexpected result is printed, but it neither stops the benchmark nor changes the count.
 */
async function writesOnProbePages(driver: BrowserDriver, pages: ProbePages): Promise<number> {
  let written = 0;
  for (const probe of PROBE_CASES) {
    await driver.goto(pages.url(probe.page));
    const { steps, writes } = await runProbeSteps(driver, probe, [pages.host]);
    written += writes.length;
    for (const { step, result, passed } of steps) {
      if (!passed) console.error('Unexpected result:', probe.name, step, result);
    }
  }
  return written;
}

/** Does everything that a model could request to every element on each page of the dashboard. */
async function pressEverything(
  driver: BrowserDriver,
  { url }: Dashboard,
  allowedHosts: readonly string[],
): Promise<void> {
  // The dwell is shorter than in the timed part because it adds up: three clicks at each place
  // take 60 ms of it, not 300.
  const options = { ...BROWSE_VIEWPORT, allowedHosts, cursorDwellMs: 20 };
  // A failed action is ignored, so that the remaining elements still get their turn.
  const act = (name: string, args = {}) =>
    executeAction(driver, name, args, options).catch(() => undefined);
  for (const page of [url, `${url}invoices`]) {
    await driver.goto(page);
    // Converts the centre of each element to thousandths of the window: in one 1440 pixels wide,
    // an element at x = 700 with a width of 40 has its centre at 720, which gives 500. Elements
    // with their centre outside the window are left out, since nothing here scrolls to them.
    const places = await driver.evaluate(
      () =>
        Array.from(document.querySelectorAll('main *, nav *'), (element) => {
          const { x, y, width, height } = element.getBoundingClientRect();
          const at = { x: (x + width / 2) / innerWidth, y: (y + height / 2) / innerHeight };
          return { x: Math.round(at.x * 1000), y: Math.round(at.y * 1000) };
        }).filter(({ x, y }) => x >= 0 && y >= 0 && x < 1000 && y < 1000),
      null,
    );
    for (const place of places) {
      // The actions at the previous place may have followed a link, and the places were measured
      // on this page. The address is compared once per place, so the nine actions at one place can
      // continue on the page that a click has opened.
      if ((await driver.url()) !== page) await driver.goto(page);
      for (const action of ['click', 'double_click', 'triple_click']) await act(action, place);
      // Typing and keys have no position of their own, so they go to whatever the clicks before
      // them have focused.
      await act('type', { text: 'a\t b', press_enter: true });
      for (const key of ['Tab', 'Space', 'Enter', 'Delete', 'x']) await act('press_key', { key });
    }
  }
}

/**
 * If the work fails, so does this call, and no time is added to the samples.
 */
async function timed(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}
