import type { DesktopShell, ShellWindow } from '../shell/types.ts';
import { isTrustedAppUrl } from '../trust/appOrigin.ts';
import { installNavigationGuard } from '../trust/navigationGuard.ts';
import { routeWindowOpen } from '../trust/windowOpenRouting.ts';

interface AppWindowLimits {
  /** The origin whose pages the window may show. */
  readonly appOrigin: string;
  readonly openExternal: DesktopShell['openExternal'];
}

/**
 * Restricts a window with the bridge to the app, as well as every window that its page opens, which
 * closes with it. Call this before the window's first load.
 */
export function hardenAppWindow(window: ShellWindow, limits: AppWindowLimits): void {
  const { appOrigin, openExternal } = limits;
  installNavigationGuard(window.webContents, {
    isAllowed: (url) => isTrustedAppUrl(url, appOrigin),
    openExternal,
  });
  window.webContents.setWindowOpenHandler(({ url }) => {
    const route = routeWindowOpen(url, appOrigin);
    if (route === 'external') openExternal(url).catch(() => undefined);
    return { action: route === 'in-app' ? 'allow' : 'deny' };
  });
  const children = new Set<ShellWindow>();
  window.webContents.on('did-create-window', (child: ShellWindow) => {
    hardenAppWindow(child, limits);
    children.add(child);
    child.on('closed', () => children.delete(child));
  });
  // They would keep the program running, without a way back to this window.
  window.on('closed', () => children.forEach((child) => child.close()));
}
