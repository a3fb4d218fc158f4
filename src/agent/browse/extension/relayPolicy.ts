import type { UnknownRecord } from '../../../shared/input.ts';
import { hostAllowed } from '../allowedHosts.ts';
import type { DriverCommand } from '../driver/cdpDriver.ts';
import { GUARD_WORLD } from '../driver/guardWorld.ts';

/** What the extension knows about the open run. */
interface RelayedRun {
  /** The ids of the isolated worlds that the run created. */
  readonly contextIds: ReadonlySet<unknown>;
  readonly allowedHosts: readonly string[];
}

type RelayVerdict = { readonly ok: true } | { readonly ok: false; readonly reason: string };

const MOUSE_EVENTS: readonly unknown[] = [
  'mouseMoved',
  'mousePressed',
  'mouseReleased',
  'mouseWheel',
];

/** Each rule returns why a command is refused, or undefined. */
const RULES: Readonly<
  Record<DriverCommand, (params: UnknownRecord, run: RelayedRun) => string | undefined>
> = {
  'Page.getFrameTree': () => undefined,
  'Page.getNavigationHistory': () => undefined,
  'Page.navigateToHistoryEntry': () => undefined,
  'Page.captureScreenshot': () => undefined,
  'Input.dispatchKeyEvent': () => undefined,
  'Runtime.evaluate': ({ contextId, uniqueContextId }, { contextIds }) =>
    typeof contextId === 'number' && contextIds.has(contextId) && uniqueContextId === undefined
      ? undefined
      : 'evaluate only in an isolated world this run created',
  // The protocol itself misspells the parameter.
  'Page.createIsolatedWorld': ({ worldName, grantUniveralAccess = false }) =>
    worldName === GUARD_WORLD && grantUniveralAccess === false ? undefined : 'only the guard world',
  'Input.dispatchMouseEvent': ({ type }) =>
    MOUSE_EVENTS.includes(type) ? undefined : `mouse event ${String(type)} not relayed`,
  'Page.navigate': ({ url }, { allowedHosts }) =>
    typeof url === 'string' && hostAllowed(url, allowedHosts)
      ? undefined
      : 'host not on this run allowlist',
};

/**
 * Called by the extension before it passes a command to the browser, so that a faulty program can't
 * reach cookies, other tabs or other sites.
 */
export function checkRelayCommand(
  method: string,
  params: UnknownRecord,
  run: RelayedRun,
): RelayVerdict {
  const rule = Object.hasOwn(RULES, method) ? RULES[method as DriverCommand] : undefined;
  const reason = rule ? rule(params, run) : `${method} is not relayed`;
  return reason === undefined ? { ok: true } : { ok: false, reason };
}
