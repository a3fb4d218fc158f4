import type { BridgeHost } from '../shell/bridgeHost.ts';

/**
 * Opens addresses outside the app like links to a new window, so that the document stays. Leaving it
 * would abort everything that it is still loading, even if the program then prevents the navigation,
 * and during a meeting nothing may leave it.
 */
export function openOutsideLinksInNewWindow(host: BridgeHost): void {
  navigation.addEventListener('navigate', (event) => {
    const { url } = event.destination;
    if (!event.cancelable) return;
    if (!/^https?:/.test(url) || new URL(url).origin === location.origin) return;
    event.preventDefault();
    host.openWindow(url);
  });
}
