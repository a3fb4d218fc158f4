import { readFileSync } from 'node:fs';

import { parseJson } from '../../shared/input.ts';
import { createSettingsFile } from '../../shared/settingsFile.ts';
import type { ConfigBundle } from './configBundle.ts';

export interface BundlePersistence {
  /**
   * Returns the stored value, or undefined. Synchronous, because the first bundle is needed before
   * anything runs.
   */
  load(): unknown;
  save(bundle: ConfigBundle): Promise<void>;
}

/** Contains no secret, so it has normal file permissions. */
const FILE_MODE = 0o666;

export function fileBundlePersistence(path: string): BundlePersistence {
  // Saves in the order of the calls, so that after two overlapping refreshes the later bundle stays.
  const { save } = createSettingsFile(path, { mode: FILE_MODE });
  return {
    load() {
      try {
        return parseJson(readFileSync(path, 'utf8'));
      } catch {
        return undefined;
      }
    },
    save,
  };
}
