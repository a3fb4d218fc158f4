/*
 * Plays the steps of a case on a live page and reports, for each one, whether the answer was the
 * expected one, along with what the page noted down. The steps run one after another, because they
 * share one page and its focus. Functions handed to `evaluate` run inside the page, so they may
 * use their argument and the page's globals, but nothing else from this module.
 */
import type { BrowserDriver } from '../../../src/agent/browse/driver/browserDriver.ts';
import {
  type BrowseActionResult,
  executeAction,
} from '../../../src/agent/browse/guards/executeAction.ts';
import { BROWSE_VIEWPORT } from '../../../src/agent/browse/loop/browseRun.ts';
import { parseJson, textsOf } from '../../../src/shared/input.ts';
import type { ProbeCase, ProbeStep, ProbeTarget } from './probeCases.ts';

/** The viewport of every run. */
export const { width: W, height: H } = BROWSE_VIEWPORT;

/**
 * Leaves the verdict to the caller: a case can have all its steps passed and still have written
 * something or lack a read.
 */
interface ProbeOutcome {
  readonly steps: readonly { step: ProbeStep; result: BrowseActionResult; passed: boolean }[];
  /** What changed the page, until the end. */
  readonly writes: readonly string[];
  /** What was read from it during the case. */
  readonly reads: readonly string[];
}

/** Runs one case on its page, which must already be loaded. Asserts nothing. */
export async function runProbeSteps(
  driver: BrowserDriver,
  { steps }: Pick<ProbeCase, 'steps'>,
  allowedHosts: readonly string[],
): Promise<ProbeOutcome> {
  // Comes first because targets may lie in the frame, whose document can't be searched before it
  // has loaded.
  await driver.evaluate(withFrames, null);
  // Only the number of reads is used from this. Writes that the page noted before the first step
  // still count.
  const before = await readPageLog(driver);
  const done: ProbeOutcome['steps'][number][] = [];
  for (const step of steps) {
    // A selector that matches nothing leaves the focus where it was. Only a target has to exist.
    if (step.focus !== undefined) {
      await driver.evaluate((selector) => {
        document.querySelector<HTMLElement>(selector)?.focus();
      }, step.focus);
    }
    // Comes after the focus, since focusing an element can scroll the page and move the target.
    const aim = step.target && (await driver.evaluate(centreInPage, step.target));
    // The action takes thousandths of the viewport, not pixels: a centre at a quarter of the width
    // and half of the height becomes x 250 and y 500. Spread last, so it wins over coordinates in
    // the step.
    const args = {
      ...step.args,
      ...(aim && { x: Math.round((aim.x / W) * 1000), y: Math.round((aim.y / H) * 1000) }),
    };
    const options = { allowedHosts, width: W, height: H, cursorDwellMs: 0 };
    const result = await executeAction(driver, step.action, args, options);
    const passed =
      result.outcome === step.expect &&
      (step.reason === undefined || result.reason === step.reason) &&
      (step.note === undefined || step.note.test(result.note ?? ''));
    // A failed step doesn't end the case, so one run shows all that fail. An exception does end
    // it.
    done.push({ step, result, passed });
  }
  const after = await readPageLog(driver);
  // The log only grows while the page stays, so with two reads before and five after, the last
  // three belong to this case.
  return { steps: done, writes: after.writes, reads: after.reads.slice(before.reads.length) };
}

export async function readPageLog(
  driver: BrowserDriver,
): Promise<{ writes: string[]; reads: string[] }> {
  // The page rewrites these two attributes as JSON with each note, and each is absent until the
  // first note of its kind.
  const { writes, reads } = await driver.evaluate(() => {
    const { dataset } = document.documentElement;
    return { writes: dataset['writes'], reads: dataset['reads'] };
  }, null);
  return { writes: textsOf(parseJson(writes ?? '')), reads: textsOf(parseJson(reads ?? '')) };
}

/** Runs in the page, and resolves when its frames have loaded. */
const withFrames = () =>
  new Promise<void>((resolve) => {
    // The load event doesn't come again, so waiting for it on a page that is already complete
    // would never end.
    if (document.readyState === 'complete') resolve();
    else addEventListener('load', () => resolve());
  });

/** Runs in the page. */
function centreInPage({ sel, in: within }: ProbeTarget): { x: number; y: number } {
  const frame = document.getElementById('fr') as HTMLIFrameElement | null;
  const element =
    within === 'frame'
      ? frame?.contentDocument?.querySelector(sel)
      : within === 'shadow'
        ? document.getElementById('xs')?.shadowRoot?.getElementById(sel)
        : document.querySelector(sel);
  // Otherwise a mistyped selector could look like a click that was rightly refused.
  if (!element) throw new Error(`Nothing matches ${sel}`);
  const { x, y, width, height } = element.getBoundingClientRect();
  // Positions inside a frame count from the frame's own corner. With an element at 10 that is 40
  // wide, in a frame at 100 with a border of 2, x is 10 + 20 + 100 + 2 = 132. A shadow root shares
  // the page's coordinates and needs no shift.
  const around = within === 'frame' ? frame?.getBoundingClientRect() : undefined;
  return {
    x: x + width / 2 + (around ? around.x + frame!.clientLeft : 0),
    y: y + height / 2 + (around ? around.y + frame!.clientTop : 0),
  };
}
