import type { BridgeHost } from '../shell/bridgeHost.ts';

/**
 * Leaving breaks off what a document still has to load, also when the program then keeps it from
 * leaving. So an address outside the app that is asked for meanwhile is opened as a link in a new
 * window would be, and the document stays.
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
