import { hostAllowed } from '../../../src/agent/browse/allowedHosts.ts';
import type { RunBounds } from '../../../src/agent/browse/extension/extensionRun.ts';
import { checkRelayCommand } from '../../../src/agent/browse/extension/relayPolicy.ts';
import { asRecord, textField, type UnknownRecord } from '../../../src/shared/input.ts';
import { chrome, type Tab } from './chrome.ts';
import { dropQuestion } from './consent.ts';

export interface RunRequest {
  readonly startUrl: string;
  readonly allowedHosts: readonly string[];
  readonly width: number;
  readonly height: number;
  readonly bounds?: RunBounds;
}

interface Run {
  readonly id: string;
  readonly allowedHosts: string[];
  readonly size: { readonly width: number; readonly height: number };
  readonly contextIds: Set<unknown>;
  /** The tab in which the agent acts, or `NO_TAB` until there is one. Each site has its own. */
  tabId: number;
  /** The tabs with the debugger attached. */
  readonly tabs: Set<number>;
}

const BLANK = 'about:blank';
const NO_TAB = -1;
const siteOf = (url = ''): string => (URL.canParse(url) ? new URL(url).host : '');

/** The single window that all runs share, and the run that is open in it. */
export function createRunWindow(notify: (event: UnknownRecord) => void) {
  let windowId: number | undefined;
  let run: Run | undefined;

  async function openRun({ startUrl, allowedHosts, width, height, bounds }: RunRequest) {
    if (run) throw new Error('a run is already open');
    const opened: Run = {
      id: crypto.randomUUID(),
      allowedHosts: [...allowedHosts],
      size: { width, height },
      contextIds: new Set(),
      tabId: NO_TAB,
      tabs: new Set(),
    };
    run = opened;
    try {
      await attach(opened, await blankTab(bounds));
      if (startUrl !== BLANK) await relay(opened.id, 'Page.navigate', { url: startUrl });
      // The program may have quit in the meantime.
      openOne(opened.id);
    } catch (error) {
      await close(opened);
      throw error;
    }
    return { runId: opened.id };
  }

  async function blankTab(bounds: RunBounds | undefined): Promise<number> {
    const isThere =
      windowId !== undefined &&
      (await chrome.windows
        // The engineer may have minimised it, and then nothing is drawn there.
        .update(windowId, { state: 'normal' })
        .then(
          () => true,
          () => false,
        ));
    if (!isThere) {
      const options = { url: BLANK, type: 'normal', focused: false } as const;
      const opened = await chrome.windows
        .create({ ...bounds, ...options })
        // The program may be on a screen that this browser doesn't know.
        .catch(() => chrome.windows.create(options));
      windowId = opened.id;
    }
    const tabs = await chrome.tabs.query({ windowId: windowId! });
    const blank = tabs.find(({ url }) => url === BLANK);
    return (blank ?? (await chrome.tabs.create({ windowId: windowId!, url: BLANK }))).id;
  }

  async function attach(of: Run, tabId: number): Promise<void> {
    of.tabId = tabId;
    await chrome.tabs.update(tabId, { active: true });
    if (of.tabs.has(tabId)) return;
    of.tabs.add(tabId);
    await chrome.debugger.attach({ tabId }, '1.3');
    const look = { ...of.size, deviceScaleFactor: 1, mobile: false };
    await chrome.debugger.sendCommand({ tabId }, 'Emulation.setDeviceMetricsOverride', look);
    // Otherwise a dialog on the page would hold the run up until the engineer comes back.
    await chrome.debugger.sendCommand({ tabId }, 'Page.enable');
  }

  async function relay(runId: string, method: string, params: UnknownRecord): Promise<unknown> {
    const current = openOne(runId);
    const verdict = checkRelayCommand(method, params, current);
    if (!verdict.ok) throw new Error(verdict.reason);
    const url = textField(params, 'url');
    if (method === 'Page.navigate' && url !== undefined) {
      const tabs = await chrome.tabs.query({ windowId: windowId! });
      const shown = tabs.find(({ id }) => id === current.tabId)?.url;
      if (siteOf(shown) !== '' && siteOf(shown) !== siteOf(url)) {
        const earlier = tabs.find(
          (tab) => current.tabs.has(tab.id) && siteOf(tab.url) === siteOf(url),
        );
        const tab = earlier ?? (await chrome.tabs.create({ windowId: windowId!, url: BLANK }));
        await attach(current, tab.id);
        if (tab.url === url) return {};
      }
    }
    const result = await chrome.debugger.sendCommand({ tabId: current.tabId }, method, params);
    if (method === 'Page.createIsolatedWorld') {
      current.contextIds.add(asRecord(result)['executionContextId']);
    }
    return result;
  }

  function openOne(runId: string): Run {
    if (run?.id !== runId) throw new Error('no such run');
    return run;
  }

  async function close(closed: Run): Promise<void> {
    if (run === closed) run = undefined;
    dropQuestion();
    const detached = Array.from(closed.tabs, (tabId) => chrome.debugger.detach({ tabId }));
    await Promise.allSettled(detached);
  }

  /** Closes the run with this id, or whichever is open. */
  async function closeRun(runId = run?.id): Promise<void> {
    if (run && run.id === runId) await close(run);
  }

  const endRun = (reason: string): void => {
    if (run) notify({ event: 'runEnded', runId: run.id, reason });
    void closeRun();
  };

  chrome.webNavigation.onCommitted.addListener(({ tabId, frameId, url }) => {
    if (!run?.tabs.has(tabId) || frameId !== 0 || hostAllowed(url, run.allowedHosts)) return;
    void chrome.tabs.update(tabId, { url: BLANK });
    notify({ event: 'hostViolation', runId: run.id, url });
  });
  // A link may open another tab, where the run then continues.
  chrome.webNavigation.onCreatedNavigationTarget.addListener(({ sourceTabId, tabId }) => {
    if (sourceTabId === run?.tabId) void attach(run, tabId);
  });
  chrome.tabs.onRemoved.addListener((tabId) => {
    if (run?.tabId === tabId) endRun('the tab was closed');
  });
  chrome.debugger.onDetach.addListener(({ tabId }, reason) => {
    if (run?.tabs.has(tabId) && reason === 'canceled_by_user') endRun('stopped by the user');
  });
  chrome.debugger.onEvent.addListener((source, method, params) => {
    if (method !== 'Page.javascriptDialogOpening') return;
    // Only the engineer may say yes to a page. An exception is leaving it, since that was requested.
    const accept = textField(params, 'type') === 'beforeunload';
    void chrome.debugger.sendCommand(source, 'Page.handleJavaScriptDialog', { accept });
  });

  return {
    openRun,
    relay,
    closeRun,
    allow: (runId: string, host: string) => void openOne(runId).allowedHosts.push(host),
    isOfRuns: (tab: Tab) => tab.windowId === windowId,
  };
}
