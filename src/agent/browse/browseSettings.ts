import { join } from 'node:path';

import { asRecord } from '../../shared/input.ts';
import { createSettingsFile, type SettingsFile } from '../../shared/settingsFile.ts';
import { normalizeHosts } from './sites.ts';

/** What the agent may do in the engineer's browser. */
export const BROWSE_MODES = ['off', 'read', 'write'] as const;
export type BrowseMode = (typeof BROWSE_MODES)[number];

/** Until it is, nothing is ever wider than `read`. */
export const BROWSE_WRITE_AVAILABLE: boolean = false;

export interface BrowseSettings {
  readonly mode: BrowseMode;
  /** The sites that the engineer always allows, in the order of the answers. */
  readonly allowedHosts: readonly string[];
}

export interface BrowseSettingsStore {
  get(): BrowseSettings;
  /** Each of these gives the settings as they were stored. */
  setMode(mode: BrowseMode): Promise<BrowseSettings>;
  allowHostAlways(host: string): Promise<BrowseSettings>;
  removeAllowedHost(host: string): Promise<BrowseSettings>;
}

export const isBrowseMode = (value: unknown): value is BrowseMode =>
  BROWSE_MODES.some((mode) => mode === value);

export async function createBrowseSettings(file: SettingsFile): Promise<BrowseSettingsStore> {
  let settings = readSettings(await file.load());
  const change = async (changed: Partial<BrowseSettings>): Promise<BrowseSettings> => {
    const { mode, allowedHosts } = { ...settings, ...changed };
    // In force at once: the engineer can turn it off even where nothing can be written.
    const stored = { mode, allowedHosts: normalizeHosts(allowedHosts) };
    settings = stored;
    await file.save(stored);
    return stored;
  };
  return {
    get: () => settings,
    async setMode(mode) {
      if (mode === 'write' && !BROWSE_WRITE_AVAILABLE) {
        throw new Error('writes mode is not available yet');
      }
      return await change({ mode });
    },
    allowHostAlways: (host) => change({ allowedHosts: [...settings.allowedHosts, host] }),
    removeAllowedHost: (host) =>
      change({ allowedHosts: settings.allowedHosts.filter((each) => each !== host.toLowerCase()) }),
  };
}

export function createDefaultBrowseSettings(userDataDir: string): Promise<BrowseSettingsStore> {
  return createBrowseSettings(
    createSettingsFile(join(userDataDir, 'browse-settings.json'), { indent: 2 }),
  );
}

function readSettings(stored: unknown): BrowseSettings {
  const { mode, allowedHosts } = asRecord(stored);
  const known = isBrowseMode(mode) ? mode : 'off';
  return {
    mode: known === 'write' && !BROWSE_WRITE_AVAILABLE ? 'read' : known,
    allowedHosts: normalizeHosts(allowedHosts),
  };
}
