import { readFileSync } from 'node:fs';

import { parseJson } from '../../shared/input.ts';
import { createSettingsFile } from '../../shared/settingsFile.ts';
import type { ConfigBundle } from './configBundle.ts';

export interface BundlePersistence {
  /** Whatever is stored, or none. At once: the first bundle is needed before anything runs. */
  load(): unknown;
  save(bundle: ConfigBundle): Promise<void>;
}

/** Holds no secret, so it has an ordinary file's rights. */
const FILE_MODE = 0o666;

export function fileBundlePersistence(path: string): BundlePersistence {
  // Saves in the order of the calls: of two refreshes at once, the later bundle stays.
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
