import { join } from 'node:path';

import type { RepoConfig } from '../../data/localRepoServer/services/repoConfig.ts';
import { errorText } from '../../shared/errors.ts';
import { isRecord } from '../../shared/input.ts';
import { createSettingsFile } from '../../shared/settingsFile.ts';
import type { RepoDigest } from './repoDigest.ts';

export interface PersistedRepoDigest extends RepoDigest {
  /** Epoch milliseconds. */
  readonly builtAt: number;
  /** Of the repositories that it was built from. */
  readonly fingerprint: string;
}

/** The last digest, whoever is signed in: repositories are connected to the machine. */
export interface RepoDigestStore {
  /** None when there is no readable one. */
  load(): Promise<PersistedRepoDigest | undefined>;
  /**
   * Has a digest built and keeps it. Who asks for the same repositories meanwhile gets the same one: a
   * build takes minutes, and costs.
   */
  renew(
    fingerprint: string,
    build: () => Promise<RepoDigest | undefined>,
  ): Promise<PersistedRepoDigest | undefined>;
}

const MAX_AGE_MS = 7 * 86_400_000;

export function createRepoDigestStore(path: string, now: () => number = Date.now): RepoDigestStore {
  const file = createSettingsFile(path);
  let newest: { fingerprint: string; digest: Promise<PersistedRepoDigest | undefined> } | undefined;
  return {
    async load() {
      const stored = await file.load();
      return isDigest(stored) ? stored : undefined;
    },
    async renew(fingerprint, build) {
      if (newest?.fingerprint === fingerprint) return await newest.digest;
      const mine = { fingerprint, digest: build().then(keep) };
      newest = mine;
      async function keep(built: RepoDigest | undefined): Promise<PersistedRepoDigest | undefined> {
        if (!built) return undefined;
        const { archDigest, repoMap } = built;
        const digest = { archDigest, repoMap, builtAt: now(), fingerprint };
        // The repositories may have changed since, and a later build have ended first.
        if (newest === mine) {
          await file.save(digest).catch((error: unknown) => {
            console.warn('[warm-digest] the digest cannot be kept:', errorText(error));
          });
        }
        return digest;
      }
      try {
        return await mine.digest;
      } finally {
        if (newest === mine) newest = undefined;
      }
    },
  };
}

export function createDefaultRepoDigestStore(userDataFolder: string): RepoDigestStore {
  return createRepoDigestStore(join(userDataFolder, 'kelvo-repo-digest.json'));
}

/** Another one for other repositories and for other branches of them. */
export function repoFingerprint(repos: readonly RepoConfig[]): string {
  return repos
    .map(({ id, currentBranch = '' }) => `${id}@${currentBranch}`)
    .toSorted()
    .join('|');
}

export function isOutdated({ builtAt }: PersistedRepoDigest, now: number): boolean {
  return now - builtAt > MAX_AGE_MS;
}

function isDigest(value: unknown): value is PersistedRepoDigest {
  return (
    isRecord(value) &&
    typeof value['archDigest'] === 'string' &&
    typeof value['repoMap'] === 'string' &&
    typeof value['builtAt'] === 'number' &&
    typeof value['fingerprint'] === 'string'
  );
}
