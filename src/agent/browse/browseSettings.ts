import { join } from 'node:path';

import { asRecord } from '../../shared/input.ts';
import { createSettingsFile, type SettingsFile } from '../../shared/settingsFile.ts';
import { normalizeHosts } from './sites.ts';

/** What the agent may do in the engineer's browser. */
export const BROWSE_MODES = ['off', 'read', 'write'] as const;
export type BrowseMode = (typeof BROWSE_MODES)[number];

/** As long as this is false, no setting allows more than `read`. */
export const BROWSE_WRITE_AVAILABLE: boolean = false;

export interface BrowseSettings {
  readonly mode: BrowseMode;
  /** The sites that the engineer always allows, in the order in which they were added. */
  readonly allowedHosts: readonly string[];
}

export interface BrowseSettingsStore {
  get(): BrowseSettings;
  /** Each of these returns the settings as stored. */
  setMode(mode: BrowseMode): Promise<BrowseSettings>;
  allowHostAlways(host: string): Promise<BrowseSettings>;
  removeAllowedHost(host: string): Promise<BrowseSettings>;
}

export const isBrowseMode = (value: unknown): value is BrowseMode =>
  BROWSE_MODES.some((mode) => mode === value);

export async function createBrowseSettings(file: SettingsFile): Promise<BrowseSettingsStore> {
  let stored = readSettings(await file.load());
  let wanted = stored;
  // The engineer can turn browsing off even if the disk can't be written. A setting that allows more
  // has to be stored first.
  const effective = () => intersectionOf(wanted, stored);
  const change = async (changed: Partial<BrowseSettings>): Promise<BrowseSettings> => {
    const { mode, allowedHosts } = { ...wanted, ...changed };
    const next = { mode, allowedHosts: normalizeHosts(allowedHosts) };
    wanted = next;
    try {
      await file.save(next);
    } catch (error) {
      wanted = effective();
      throw error;
    }
    stored = next;
    return next;
  };
  return {
    get: effective,
    async setMode(mode) {
      if (mode === 'write' && !BROWSE_WRITE_AVAILABLE) {
        throw new Error('writes mode is not available yet');
      }
      return await change({ mode });
    },
    allowHostAlways: (host) => change({ allowedHosts: [...wanted.allowedHosts, host] }),
    removeAllowedHost: (host) =>
      change({ allowedHosts: wanted.allowedHosts.filter((each) => each !== host.toLowerCase()) }),
  };
}

export function createDefaultBrowseSettings(userDataDir: string): Promise<BrowseSettingsStore> {
  return createBrowseSettings(
    createSettingsFile(join(userDataDir, 'browse-settings.json'), { indent: 2 }),
  );
}

/** Returns the settings that both allow. */
function intersectionOf(one: BrowseSettings, other: BrowseSettings): BrowseSettings {
  const allowedHosts = one.allowedHosts.filter((host) => other.allowedHosts.includes(host));
  const mode = BROWSE_MODES.find((each) => each === one.mode || each === other.mode) ?? 'off';
  return { mode, allowedHosts };
}

function readSettings(stored: unknown): BrowseSettings {
  const { mode, allowedHosts } = asRecord(stored);
  const known = isBrowseMode(mode) ? mode : 'off';
  return {
    mode: known === 'write' && !BROWSE_WRITE_AVAILABLE ? 'read' : known,
    allowedHosts: normalizeHosts(allowedHosts),
  };
}
