import type { SecureKeyStore } from '../../data/secureStore/keyStore.ts';
import type { TelemetrySink } from '../../shared/telemetry.ts';

/** The key store's slots for keys of model providers. */
export const PROVIDER_SLOTS = ['google', 'openai', 'claude'] as const;

/** How long the heartbeat waits to find out whose it is. */
export const APP_SESSION_STAMP_TIMEOUT_MS = 20_000;

/**
 * Without any key, the product can't do anything for the engineer. This doesn't read the keys
 * themselves.
 */
export function hasAnyProviderKey(keyStore: Pick<SecureKeyStore, 'has'> | undefined): boolean {
  return PROVIDER_SLOTS.some((slot) => keyStore?.has(slot));
}

export function emitAppSession(telemetry: TelemetrySink, hasProviderKey: boolean): void {
  void telemetry.emit({ kind: 'app_session', hasProviderKey });
}

/**
 * Sends the heartbeat once: as soon as the account's stamps are known, or without them if that takes
 * too long. Each later token still renews the stamps.
 */
export function emitAppSessionOnceStamped(options: {
  readonly emit: () => void;
  /** Returns true if the stamps are known now. */
  readonly refreshStamps: () => Promise<boolean>;
  readonly onTokenArrival: (listener: () => void) => void;
  readonly timeoutMs?: number;
}): void {
  const { emit, refreshStamps, onTokenArrival } = options;
  let isSent = false;
  const send = () => {
    if (isSent) return;
    isSent = true;
    clearTimeout(timer);
    emit();
  };
  const timer = setTimeout(send, options.timeoutMs ?? APP_SESSION_STAMP_TIMEOUT_MS);
  timer.unref();
  const attempt = async () => {
    if (await refreshStamps()) send();
  };
  void attempt();
  onTokenArrival(() => void attempt());
}
