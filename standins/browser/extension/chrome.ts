/** The parts of the browser's extension API that this extension uses. */

interface Event<Arguments extends unknown[]> {
  addListener(listener: (...args: Arguments) => void): void;
  /**
   * Removal goes by identity, so pass the very function that was added. A new arrow function with
   * the same body removes nothing.
   */
  removeListener(listener: (...args: Arguments) => void): void;
}

export interface Tab {
  readonly id: number;
  readonly windowId: number;
  /**
   * May be missing, so readers need a fallback. The tab list uses '', which then passes its filter
   * only for a tab in the runs' window.
   */
  readonly url?: string;
  readonly title?: string;
}

export interface Port {
  postMessage(message: unknown): void;
  readonly onMessage: Event<[message: unknown]>;
  readonly onDisconnect: Event<[]>;
}

interface Debuggee {
  readonly tabId: number;
}

interface WindowOptions {
  readonly left?: number;
  readonly top?: number;
  readonly width?: number;
  readonly height?: number;
  readonly focused?: boolean;
}

interface Chrome {
  readonly runtime: {
    readonly id: string;
    getManifest(): { readonly version: string };
    /**
     * Returns a port at once. A host that can't be started shows up later through `onDisconnect`.
     */
    connectNative(host: string): Port;
    sendMessage(message: unknown): Promise<unknown>;
    readonly onMessage: Event<[message: unknown]>;
  };
  readonly tabs: {
    query(filter: { readonly windowId?: number }): Promise<Tab[]>;
    create(options: { readonly windowId: number; readonly url: string }): Promise<Tab>;
    /**
     * `active` can only be true: a tab stops being active when another one in its window is
     * activated.
     */
    update(tabId: number, change: { readonly url?: string; readonly active?: true }): Promise<Tab>;
    readonly onRemoved: Event<[tabId: number]>;
  };
  readonly windows: {
    create(
      options: WindowOptions & { readonly url: string; readonly type: 'normal' | 'popup' },
    ): Promise<{ readonly id: number }>;
    update(windowId: number, change: { readonly state: 'normal' }): Promise<unknown>;
    remove(windowId: number): Promise<void>;
    readonly onRemoved: Event<[windowId: number]>;
  };
  readonly webNavigation: {
    /**
     * `frameId` is 0 for the page itself and another number for a frame inside it.
     */
    readonly onCommitted: Event<[{ tabId: number; frameId: number; url: string }]>;
    /** A page has opened a tab or a window. */
    readonly onCreatedNavigationTarget: Event<[{ sourceTabId: number; tabId: number }]>;
  };
  readonly debugger: {
    /**
     * `version` is that of the debugging protocol. Commands to a tab are rejected until this has
     * succeeded.
     */
    attach(target: Debuggee, version: string): Promise<void>;
    detach(target: Debuggee): Promise<void>;
    sendCommand(target: Debuggee, method: string, params?: object): Promise<unknown>;
    readonly onEvent: Event<[source: Debuggee, method: string, params: unknown]>;
    readonly onDetach: Event<[source: Debuggee, reason: string]>;
  };
}

/**
 * The cast is for the type checker alone and nothing is verified at run time, so the interface
 * above must be kept in step with the calls by hand.
 */
export const { chrome } = globalThis as unknown as { chrome: Chrome };
