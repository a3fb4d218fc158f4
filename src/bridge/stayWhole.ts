import type { BridgeHost } from '../shell/bridgeHost.ts';

/**
 * Leaving a document aborts everything that it is still loading, even if the program then prevents the
 * navigation. So if an address outside the app is requested while the document is loading, it is opened
 * like a link to a new window, and the document stays.
 */
export function stayWhole(host: BridgeHost): void {
  navigation.addEventListener('navigate', (event) => {
    const { url } = event.destination;
    if (document.readyState === 'complete' || !event.cancelable) return;
    if (!/^https?:/.test(url) || new URL(url).origin === location.origin) return;
    event.preventDefault();
    host.openWindow(url);
  });
}
