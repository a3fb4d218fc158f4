import { errorText } from '../../../shared/errors.ts';
import { asRecord, recordsOf, textField } from '../../../shared/input.ts';
import type { BrowserDriver } from '../driver/browserDriver.ts';
import { cdpDriver, type SendCommand } from '../driver/cdpDriver.ts';
import type { ExtensionBridge } from './extensionBridge.ts';

/** One of the engineer's tabs. */
export interface OpenTab {
  readonly url: string;
  readonly title: string;
  /** Whether the tab is in the window for runs. */
  readonly kelvo: boolean;
}

/** Where the window for runs is placed, in pixels of the screen. */
export interface RunBounds {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
}

export type SiteDecision = 'once' | 'always' | 'deny';

interface RunOptions {
  readonly startUrl: string;
  readonly allowedHosts: readonly string[];
  /** The size of the page. */
  readonly width?: number;
  readonly height?: number;
  readonly bounds?: RunBounds | undefined;
}

/** One browse in the engineer's browser. */
export interface ExtensionRun {
  readonly runId: string;
  readonly driver: BrowserDriver;
  /** Resolves to the reason if the run ends by anything but `close`. */
  readonly ended: Promise<string>;
  /** Asks the engineer. No answer counts as a refusal. */
  askSite(host: string): Promise<SiteDecision>;
  /** Returns the last address that the extension left because it isn't allowed, but only once. */
  takeBlockedUrl(): string | undefined;
  close(): Promise<void>;
}

const LIST_MS = 5_000;
const OPEN_MS = 30_000;
const COMMAND_MS = 60_000;
/** For a page that has used up the full time of a command: it hangs, and the run should end soon. */
const HANGING_PAGE_MS = 5_000;
/** The extension itself gives up on its question after thirty seconds. */
const ASK_SITE_TIMEOUT_MS = 35_000;
const CLOSE_MS = 15_000;

/** Returns the engineer's open tabs, or an empty list if the extension doesn't answer in time. */
export async function listOpenTabs(bridge: ExtensionBridge | undefined): Promise<OpenTab[]> {
  if (!bridge?.connected()) return [];
  const result = await bridge.request('listTabs', {}, LIST_MS).catch(() => undefined);
  return recordsOf(asRecord(result)['tabs']).map((tab) => ({
    url: String(tab['url']),
    title: textField(tab, 'title') ?? '',
    kelvo: tab['kelvo'] === true,
  }));
}

export async function openExtensionRun(
  bridge: ExtensionBridge,
  { startUrl, allowedHosts, width = 1440, height = 900, bounds }: RunOptions,
): Promise<ExtensionRun> {
  const closeRun = (runId: unknown): Promise<unknown> =>
    bridge.request('closeRun', { runId }, CLOSE_MS).catch(() => undefined);
  const opened = await bridge.request(
    'openRun',
    { startUrl, allowedHosts, width, height, ...(bounds && { bounds }) },
    OPEN_MS,
    // Nobody is waiting for this run any more, and an open run would block every later one.
    (result) => void closeRun(asRecord(result)['runId']),
  );
  const runId = String(asRecord(opened)['runId']);

  let isClosed = false;
  let blockedUrl: string | undefined;
  let endRun = (_reason: string): void => undefined;
  const ended = new Promise<string>((resolve) => (endRun = resolve));
  const stopListening = bridge.onEvent((event) => {
    const isForThisRun = event['runId'] === runId;
    if (isForThisRun && event.event === 'hostViolation')
      blockedUrl = textField(event, 'url') ?? blockedUrl;
    if (event.event !== 'extensionGone' && !(isForThisRun && event.event === 'runEnded')) return;
    stopListening();
    endRun(textField(event, 'reason') ?? event.event);
  });

  let isHanging = false;
  const send = async (method: string, params: object = {}): Promise<unknown> => {
    if (isClosed) throw new Error('The run is closed');
    // Another page may respond again, and its site may take a while.
    const isNavigation = method.startsWith('Page.navigate');
    const limitMs = isHanging && !isNavigation ? HANGING_PAGE_MS : COMMAND_MS;
    try {
      const result = await bridge.request('cdp', { runId, method, params }, limitMs);
      if (isNavigation) isHanging = false;
      return result;
    } catch (error) {
      isHanging ||= !isNavigation && errorText(error).includes('timed out');
      throw error;
    }
  };
  return {
    runId,
    driver: cdpDriver(send as SendCommand),
    ended,
    async askSite(host) {
      const answer = await bridge
        .request('askSite', { runId, host }, ASK_SITE_TIMEOUT_MS)
        .catch(() => undefined);
      const decision = textField(answer, 'decision');
      return decision === 'once' || decision === 'always' ? decision : 'deny';
    },
    takeBlockedUrl() {
      const url = blockedUrl;
      blockedUrl = undefined;
      return url;
    },
    async close() {
      isClosed = true;
      stopListening();
      await closeRun(runId);
    },
  };
}
