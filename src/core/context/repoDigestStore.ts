import { join } from 'node:path';

import type { RepoConfig } from '../../data/localRepoServer/services/repoConfig.ts';
import { errorText } from '../../shared/errors.ts';
import { isRecord } from '../../shared/input.ts';
import { createSettingsFile } from '../../shared/settingsFile.ts';
import type { RepoDigest } from './repoDigest.ts';

export interface PersistedRepoDigest extends RepoDigest {
  /** Epoch milliseconds. */
  readonly builtAt: number;
  /** Identifies the repositories that it was built from. */
  readonly fingerprint: string;
}

/** The last digest, whoever is signed in, because repositories are connected to the machine. */
export interface RepoDigestStore {
  /** Resolves to undefined if there is none, or if it can't be read. */
  load(): Promise<PersistedRepoDigest | undefined>;
  /**
   * Builds a digest and stores it. Anybody who asks for the same repositories in the meantime gets the
   * same one, since a build takes minutes and costs money.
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
        // The repositories may have changed since, and a later build may have finished first.
        if (newest === mine) {
          await file.save(digest).catch((error: unknown) => {
            console.warn('[warm-digest] the digest cannot be saved:', errorText(error));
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

/** Returns a different value for other repositories, and for other branches of the same ones. */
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
