import { DEFAULT_BUNDLE } from '../../data/config/builtInBundle.ts';
import {
  type ConfigStore,
  createDefaultConfigStore,
  type EffectiveBundle,
} from '../../data/config/configStore.ts';
import { setTunablesOverlay } from '../../data/config/tunables.ts';
import { setPricingOverlay } from '../../models/pricing.ts';
import type { AppParts } from '../appParts.ts';

export function startConfigStore({
  shell,
  runtime,
  account,
  userDataFolder,
  mainWindow,
}: AppParts): ConfigStore {
  const store = createDefaultConfigStore({
    userDataDir: userDataFolder,
    webAppUrl: runtime.webAppUrl,
    getToken: account.getToken,
    appVersion: shell.app.getVersion(),
    onEffectiveChange: applyEffectiveConfig,
    log: (line) => console.log(`[KELVO Desktop] ${line}`),
  });
  // A process takes a while for its first request, during which no window would open.
  const isAsked = mainWindow.isUp.then(() => store.refreshWithRetry());
  void isAsked.then(() => {
    const { version } = store.get();
    const source = version === DEFAULT_BUNDLE.version ? 'builtin' : 'cloud';
    console.log(`[KELVO Desktop] config bundle: ${version} (${source})`);
  });
  account.onToken(() => void store.refreshWithRetry({ attempts: 3, delayMs: 1500 }));
  store.start();
  return store;
}

/** Prices and tunables are read in many places. The store is asked for models at each request. */
export function applyEffectiveConfig(bundle: EffectiveBundle): void {
  setPricingOverlay(bundle.pricing);
  setTunablesOverlay(bundle.tunables);
}
