import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';

import { hasCompiledPricing } from '../../models/pricing.ts';
import { errorText } from '../../shared/errors.ts';
import { repeatLater } from '../../shared/startRepeating.ts';
import { logText } from '../../shared/text.ts';
import { DEFAULT_BUNDLE } from './builtInBundle.ts';
import { type BundlePersistence, fileBundlePersistence } from './bundleCache.ts';
import { type BundleFetcher, httpBundleFetcher } from './bundleFetcher.ts';
import { type ConfigBundle, isValidBundle } from './configBundle.ts';
import { type MergedOverrides, verifyAndMergeOverrides } from './signedOverrides.ts';
import { BUNDLE_SIGNING_KEYS, type SigningKeys } from './signingKeys.ts';

/** A bundle unchanged, with the models, tunables and prices of its verified overrides. */
export type EffectiveBundle = Omit<ConfigBundle, 'models'> &
  Pick<MergedOverrides, 'models' | 'tunables' | 'pricing'>;

export interface ConfigStoreOptions {
  readonly persistence: BundlePersistence;
  readonly fetcher: BundleFetcher;
  /** Without a version, no signed override applies. */
  readonly appVersion?: string;
  readonly signingKeys?: SigningKeys;
  /** Called with each bundle that takes effect. The first call happens during construction. */
  readonly onEffectiveChange?: ((bundle: EffectiveBundle) => void) | undefined;
  readonly log?: ((line: string) => void) | undefined;
  readonly sleep?: (ms: number) => Promise<unknown>;
}

export interface ConfigStore {
  /** Returns the active bundle. This costs nothing, so call it for every use. */
  get(): EffectiveBundle;
  /** Keeps the active bundle until `unpin`, so that a meeting never changes halfway. */
  pin(): void;
  unpin(): void;
  /** Asks the back end once. Returns true if another bundle was accepted. Never fails. */
  refresh(): Promise<boolean>;
  /** Repeats failed attempts. Any answer is final. */
  refreshWithRetry(options?: { attempts?: number; delayMs?: number }): Promise<boolean>;
  /** Refreshes regularly. Returns a function that stops it. */
  start(intervalMs?: number): () => void;
}

export const DEFAULT_REFRESH_INTERVAL_MS = 6 * 60 * 60 * 1000;

export function createConfigStore(options: ConfigStoreOptions): ConfigStore {
  const { persistence, fetcher, onEffectiveChange } = options;
  // Much of this text comes from the back end.
  const log = (line: string) => options.log?.(logText(line));
  const { sleep = (ms) => wait(ms, undefined, { ref: false }) } = options;

  const effectiveOf = (bundle: ConfigBundle): EffectiveBundle => {
    const merged = verifyAndMergeOverrides(bundle.signedOverrides, {
      appVersion: options.appVersion ?? '',
      keys: options.signingKeys ?? BUNDLE_SIGNING_KEYS,
      hasCompiledPricing,
    });
    for (const { index, reason } of merged.rejected) {
      log(`[config] signed override #${index} rejected: ${reason}`);
    }
    if (merged.applied.length > 0) {
      log(`[config] signed overrides applied: ${merged.applied.join(', ')}`);
    }
    const { models, tunables, pricing } = merged;
    return { ...bundle, models, tunables, pricing };
  };

  const cached = persistence.load();
  let raw = isValidBundle(cached) ? cached : DEFAULT_BUNDLE;
  let effective = effectiveOf(raw);
  let pinned: EffectiveBundle | undefined;
  onEffectiveChange?.(effective);

  const attempt = async (): Promise<boolean> => {
    const candidate = await fetcher(raw.version);
    if (!isValidBundle(candidate) || candidate.version === raw.version) return false;
    raw = candidate;
    effective = effectiveOf(raw);
    if (!pinned) onEffectiveChange?.(effective);
    try {
      await persistence.save(candidate);
    } catch (error) {
      // The bundle is valid anyway, and from now on the back end answers that nothing has changed.
      log(`[config] bundle ${candidate.version} could not be cached: ${errorText(error)}`);
    }
    return true;
  };

  const refreshWithRetry = async ({ attempts = 5, delayMs = 2000 } = {}): Promise<boolean> => {
    for (let left = attempts; left > 0; left--) {
      try {
        return await attempt();
      } catch {
        if (left > 1) await sleep(delayMs);
      }
    }
    return false;
  };
  const refresh = () => refreshWithRetry({ attempts: 1 });

  return {
    get: () => pinned ?? effective,
    pin() {
      pinned ??= effective;
      log(`[config] pinned for capture (bundle ${pinned.version})`);
    },
    unpin() {
      const held = pinned;
      pinned = undefined;
      log(`[config] unpinned (bundle ${effective.version})`);
      if (held && held !== effective) onEffectiveChange?.(effective);
    },
    refresh,
    refreshWithRetry,
    start(intervalMs = DEFAULT_REFRESH_INTERVAL_MS) {
      return repeatLater(refresh, intervalMs);
    },
  };
}

interface DefaultConfigStoreOptions extends Pick<ConfigStoreOptions, 'onEffectiveChange' | 'log'> {
  readonly userDataDir: string;
  readonly webAppUrl: string;
  getToken(): string | undefined;
  readonly appVersion: string;
}

export function createDefaultConfigStore(options: DefaultConfigStoreOptions): ConfigStore {
  const { userDataDir, webAppUrl, getToken, appVersion, onEffectiveChange, log } = options;
  return createConfigStore({
    persistence: fileBundlePersistence(join(userDataDir, 'config', 'bundle.json')),
    fetcher: httpBundleFetcher({ webAppUrl, getToken, appVersion }),
    appVersion,
    onEffectiveChange,
    log,
  });
}
