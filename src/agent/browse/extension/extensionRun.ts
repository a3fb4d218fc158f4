import { errorText } from '../../../shared/errors.ts';
import { asRecord, recordsOf, textField } from '../../../shared/input.ts';
import type { BrowserDriver } from '../driver/browserDriver.ts';
import { cdpDriver, type SendCommand } from '../driver/cdpDriver.ts';
import type { ExtensionBridge } from './extensionBridge.ts';

/** One of the engineer's tabs. */
export interface OpenTab {
  readonly url: string;
  readonly title: string;
  /** It lies in the window of the runs. */
  readonly kelvo: boolean;
}

/** Where the window of the runs is placed, in pixels of the screen. */
export interface RunBounds {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
}

export type SiteDecision = 'once' | 'always' | 'deny';

export interface RunOptions {
  readonly startUrl: string;
  readonly allowedHosts: readonly string[];
  /** Of the page. */
  readonly width?: number;
  readonly height?: number;
  readonly bounds?: RunBounds | undefined;
}

/** One browse in the engineer's browser. */
export interface ExtensionRun {
  readonly runId: string;
  readonly driver: BrowserDriver;
  /** Why the run has ended, when that wasn't by `close`. */
  readonly ended: Promise<string>;
  /** Asks the engineer. No answer is a refusal. */
  askSite(host: string): Promise<SiteDecision>;
  /** The last address that the extension left because it isn't allowed; told once. */
  takeBlockedUrl(): string | undefined;
  close(): Promise<void>;
}

const LIST_MS = 5_000;
const OPEN_MS = 30_000;
const COMMAND_MS = 60_000;
/** For a page that has let a command's whole time pass: it hangs, and the run should end soon. */
const HANGING_PAGE_MS = 5_000;
/** The extension itself gives up on its question after thirty seconds. */
const ASK_SITE_TIMEOUT_MS = 35_000;
const CLOSE_MS = 15_000;

/** The engineer's open tabs, or none when the extension doesn't tell in time. */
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
    // Nobody waits for it any more, and an open run would be in the way of every later one.
    (result) => void closeRun(asRecord(result)['runId']),
  );
  const runId = String(asRecord(opened)['runId']);

  let isClosed = false;
  let blockedUrl: string | undefined;
  let endRun = (_reason: string): void => undefined;
  const ended = new Promise<string>((resolve) => (endRun = resolve));
  const stopListening = bridge.onEvent((event) => {
    const isOfRun = event['runId'] === runId;
    if (isOfRun && event.event === 'hostViolation')
      blockedUrl = textField(event, 'url') ?? blockedUrl;
    if (event.event !== 'extensionGone' && !(isOfRun && event.event === 'runEnded')) return;
    stopListening();
    endRun(textField(event, 'reason') ?? event.event);
  });

  let isHanging = false;
  const send = async (method: string, params: object = {}): Promise<unknown> => {
    if (isClosed) throw new Error('The run is closed');
    // Another page may answer again, and its site may take a while.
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
