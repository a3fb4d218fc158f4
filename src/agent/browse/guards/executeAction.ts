import { asRecord, textField, textsOf, type UnknownRecord } from '../../../shared/input.ts';
import { cutText } from '../../../shared/text.ts';
import { hostAllowed } from '../allowedHosts.ts';
import type { BrowserDriver } from '../driver/browserDriver.ts';
import { keysOf } from '../driver/keys.ts';
import { cursor } from './cursor.ts';
import { linksTo } from './linksTo.ts';
import { type Look, lookInPage, type Point } from './lookInPage.ts';
import { namedSites } from './namedSites.ts';
import { readWords } from './orders.ts';
import {
  clickVerdict,
  activates,
  hotkeyAllowed,
  keyPressVerdict,
  MAX_URL,
  safetyDecisionAction,
  typingTargetVerdict,
} from './verdicts.ts';
import { askWatch, endWatch, startWatch } from './watch.ts';
import { isWriteAddress, isWriteLink } from './writeAddresses.ts';

/** Why an action was refused, without any content. */
type BlockReason =
  | 'safety_decision'
  | 'host'
  | 'frame'
  | 'write_control'
  | 'multiclick'
  | 'typing_target'
  | 'key'
  | 'hotkey'
  | 'action'
  /** The page replaced the element after it was judged. */
  | 'changed'
  /** The page went to a site that isn't allowed. */
  | 'drift';

export interface BrowseActionResult {
  /** `declined` ends the run. `error` means that the action threw. */
  readonly outcome: 'ok' | 'blocked' | 'declined' | 'error';
  readonly reason?: BlockReason;
  /** For the model. */
  readonly note?: string;
}

interface ActionOptions {
  readonly width: number;
  readonly height: number;
  /** Read again for each action, because consent adds to it during the run. */
  readonly allowedHosts: readonly string[];
  /** Asks the engineer whether the address may be visited. */
  readonly requestHost?: ((url: string) => Promise<boolean>) | undefined;
  /** How long the marker rests on a point before a click. */
  readonly cursorDwellMs?: number | undefined;
  /** Only for benches that test the guards: there, the guards alone have to stop a write. */
  readonly acknowledgeSafetyForGuardTest?: boolean | undefined;
}

/** Returns why it refuses, or nothing if it has succeeded and there is nothing to add. */
type Action = (
  driver: BrowserDriver,
  args: UnknownRecord,
  options: ActionOptions,
) => Promise<BrowseActionResult | void>;

/** The model's coordinates divide the page into this many steps in each direction. */
const GRID = 1000;
/** No search is longer than this, and typing each character takes time. */
const MAX_TYPED = 500;

const blocked = (reason: BlockReason, note: string): BrowseActionResult => ({
  outcome: 'blocked',
  reason,
  note,
});

/**
 * Carries out one action of the model, unless it could change something. What the action would reach is
 * read in the page, judged by the verdicts, and watched until the input has arrived.
 */
export async function executeAction(
  driver: BrowserDriver,
  name: string,
  args: UnknownRecord,
  options: ActionOptions,
): Promise<BrowseActionResult> {
  const safety = asRecord(args['safety_decision']);
  const decision = textField(safety, 'decision');
  if (safetyDecisionAction(decision, options.acknowledgeSafetyForGuardTest) === 'terminate') {
    const explanation = textField(safety, 'explanation') ?? '';
    const note = `safety_decision ${decision}: ${explanation}`;
    return { outcome: 'declined', reason: 'safety_decision', note };
  }
  const act = Object.hasOwn(ACTIONS, name) ? ACTIONS[name] : undefined;
  if (!act) return blocked('action', `action not allowed for a read-only agent: ${name}`);
  return (await act(driver, args, options)) ?? { outcome: 'ok' };
}

const navigate: Action = async (driver, args, { allowedHosts, requestHost }) => {
  const url = textField(args, 'url') ?? '';
  const { names, languages } = await linksTo(driver, url);
  const isWriteNamed = (words: string): boolean =>
    isWriteLink(url, words, readWords(words, languages) === 'order');
  if (isWriteAddress(url) || names.some(isWriteNamed)) {
    return blocked(
      'write_control',
      `opening this address would change data: ${url}. Open a page that only shows it.`,
    );
  }
  for (const site of [url, ...namedSites(url)]) {
    const isAllowed = hostAllowed(site, allowedHosts) || (await requestHost?.(site)) === true;
    if (!isAllowed) return blocked('host', `the user did not allow this site: ${site}`);
  }
  await driver.goto(url);
};

/**
 * Returns a refusal if the address is that of a site that isn't allowed. The site would get what the
 * address says before anybody was asked.
 */
function leadsAway(address = '', { allowedHosts }: ActionOptions): BrowseActionResult | undefined {
  if (!/^https?:/.test(address)) return undefined;
  const away = [address, ...namedSites(address)].find((site) => !hostAllowed(site, allowedHosts));
  if (away === undefined) return undefined;
  const advice = `Navigate to ${cutText(address, MAX_URL)} instead, which asks them.`;
  const { host } = new URL(away);
  return blocked('host', `this leads to ${host}, which the user did not allow. ${advice}`);
}

const click =
  (action: string, count: number): Action =>
  async (driver, args, options) => {
    const point = pointOf(args, options);
    const { x, y } = point;
    // Some buttons only appear under the pointer, so it has to be there before the page is read.
    await Promise.all([
      cursor(driver, 'move', point),
      driver.move(x, y),
      driver.wait(options.cursorDwellMs ?? 400),
    ]);
    return await underWatch(driver, point, async (seen) => {
      const target = seen!;
      const verdict = clickVerdict(action, target);
      if (!verdict.ok) return blocked(verdict.kind ?? 'write_control', verdict.reason);
      const away = leadsAway(target.address, options);
      if (away) return away;
      await Promise.all([cursor(driver, 'pulse'), driver.click(x, y, count)]);
      return { outcome: 'ok', note: cutText(target.desc, 120) };
    });
  };

const type: Action = async (driver, args, options) => {
  const text = textField(args, 'text') ?? '';
  // The site may open an address that is typed there, just as if it were in a link.
  const away = URL.canParse(text) && leadsAway(new URL(text).href, options);
  if (away) return away;
  const refusal = await underWatch(driver, null, async (focused) => {
    const verdict = typingTargetVerdict(focused);
    if (!verdict.ok) return blocked('typing_target', `typing blocked: ${verdict.reason}`);
    if (text.length > MAX_TYPED) {
      return blocked('typing_target', `typing blocked: more than ${MAX_TYPED} characters.`);
    }
    // Control characters act as keys: a tab would move the focus, a line break would submit the form.
    for (const character of text.replace(/\p{Cc}+/gu, ' ')) {
      // The page may have opened another one, with the focus on its first button.
      const change = changeOf(await askWatch(driver));
      if (change) return change;
      await driver.type(character);
    }
  });
  if (refusal || args['press_enter'] !== true) return refusal;
  const enter = await press(driver, { key: 'Enter' }, options);
  return enter?.reason === 'key'
    ? blocked('key', `typed, but Enter blocked: ${enter.note}`)
    : enter;
};

const press: Action = async (driver, args, options) => {
  const key = textField(args, 'key') ?? '';
  if (/\p{Cc}/u.test(key)) return blocked('key', 'pass the name of a key.');
  return await underWatch(driver, null, async (focused) => {
    const verdict = keyPressVerdict(key, focused);
    if (!verdict.ok) return blocked('key', verdict.reason);
    const away = activates(key) && leadsAway(focused?.address, options);
    if (away) return away;
    await driver.press(key);
  });
};

const scroll: Action = async (driver, args, options) => {
  const point = pointOf({ x: GRID / 2, y: GRID / 2, ...args }, options);
  const pixels = numberIn(args, 'magnitude_in_pixels', 400);
  const direction = textField(args, 'direction') ?? 'down';
  const along = (back: string, forth: string) =>
    direction === back ? -pixels : direction === forth ? pixels : 0;
  const [seen] = await Promise.all([
    driver.evaluate(lookInPage, point),
    cursor(driver, 'move', point),
  ]);
  if (seen && ['INPUT', 'SELECT'].includes(seen.tag)) {
    return blocked('write_control', 'scrolling over a field can change it. Point beside it.');
  }
  await driver.wheel(point.x, point.y, along('left', 'right'), along('up', 'down'));
};

const ACTIONS: Readonly<Record<string, Action>> = {
  navigate,
  click: click('click', 1),
  double_click: click('double_click', 2),
  triple_click: click('triple_click', 3),
  type,
  press_key: press,
  async hotkey(driver, args) {
    const keys = textsOf(args['keys']).flatMap(keysOf);
    const chord = keys.join('+');
    if (!hotkeyAllowed(keys)) return blocked('hotkey', `hotkey not allowed: ${chord}`);
    await driver.press(chord);
  },
  scroll,
  async move(driver, args, options) {
    const { x, y } = pointOf(args, options);
    await cursor(driver, 'move', { x, y });
    await driver.move(x, y);
  },
  async wait(driver, args) {
    const seconds = Math.min(Math.max(numberIn(args, 'seconds', 2), 0), 10);
    await driver.wait(seconds * 1000);
  },
  go_back: (driver) => driver.back().catch(() => undefined),
  go_forward: (driver) => driver.forward().catch(() => undefined),
  take_screenshot: async () => undefined,
};

/**
 * Returns whether the action can be counted by name. Models also make up names, which may contain words
 * of a page.
 */
export const isActionName = (name: string): boolean =>
  Object.hasOwn(ACTIONS, name) || name === 'drag_and_drop';

/**
 * Acts on what was seen. Reports it if the page has put something else in its place in the meantime.
 */
async function underWatch(
  driver: BrowserDriver,
  point: Point | null,
  act: (seen: Look | null) => ReturnType<Action>,
): ReturnType<Action> {
  // If this throws, the watch stays on until its time is up, because the input may still arrive.
  const done = await act(await startWatch(driver, point));
  return changeOf(await endWatch(driver)) ?? done;
}

const changeOf = (reached: string | null): BrowseActionResult | undefined =>
  reached === null
    ? undefined
    : blocked('changed', `the page changed at that moment (${reached}). Look again.`);

/** Converts a point on the model's grid to a pixel of the page. */
function pointOf({ x, y }: UnknownRecord, { width, height }: ActionOptions): Point {
  const pixel = (steps: unknown, size: number): number => {
    if (typeof steps !== 'number' || !(steps >= 0 && steps <= GRID)) {
      throw new Error(`x and y are numbers from 0 to ${GRID - 1}`);
    }
    return Math.round((steps / GRID) * size);
  };
  return { x: pixel(x, width), y: pixel(y, height) };
}

function numberIn(args: UnknownRecord, name: string, usual: number): number {
  const value = args[name];
  return typeof value === 'number' && Number.isFinite(value) ? value : usual;
}
