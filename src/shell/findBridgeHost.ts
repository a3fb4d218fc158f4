import type { ContextBridge, IpcRenderer } from 'electron';

import { bridgeEnv, type BridgeHost } from './bridgeHost.ts';

declare const require: ((module: 'electron') => ElectronInPage) | undefined;

interface ElectronInPage {
  readonly contextBridge: ContextBridge;
  readonly ipcRenderer: IpcRenderer;
}

/** Where the Chromium shell puts the host, in the bridge script's own world. */
export const BRIDGE_HOST_GLOBAL = 'kelvoBridgeHost';

/** Returns the host for the bridge script that calls this, or undefined outside a shell. */
export function findBridgeHost(): BridgeHost | undefined {
  const host = (globalThis as Record<string, unknown>)[BRIDGE_HOST_GLOBAL];
  if (host) return host as BridgeHost;
  return typeof require === 'function' ? hostOfElectron(require('electron')) : undefined;
}

function hostOfElectron({ contextBridge, ipcRenderer }: ElectronInPage): BridgeHost {
  return {
    expose: (name, object) => contextBridge.exposeInMainWorld(name, object),
    invoke: (channel, ...args) => ipcRenderer.invoke(channel, ...args),
    send: (channel, ...args) => ipcRenderer.send(channel, ...args),
    on(channel, listener) {
      const forward = (_event: unknown, ...args: unknown[]) => listener(...args);
      ipcRenderer.on(channel, forward);
      return () => void ipcRenderer.off(channel, forward);
    },
    openWindow: (url) => void open(url, '_blank', 'noopener'),
    argv: process.argv,
    env: bridgeEnv(process.env),
    execPath: process.execPath,
    platform: process.platform,
    pageUrl: location.href,
  };
}
