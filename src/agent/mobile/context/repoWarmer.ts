import type { RepoDigestStore } from '../../../core/context/repoDigestStore.ts';
import type { RepoServices } from '../../../core/tools/localRepoServices.ts';
import { startRepeating } from '../../../shared/startRepeating.ts';
import { buildRepoManifest } from './repoManifest.ts';

/**
 * What a question's prompt and tools know about code in advance. Empty strings until something is
 * known.
 */
interface RepoContext {
  readonly manifest: string;
  /** For questions that arrive before the user's own map has been made. */
  readonly compactRepoMap: string;
}

/**
 * Prepares this before questions arrive, without a model. Repositories belong to the machine, not to a
 * user.
 */
export interface RepoWarmer {
  read(): RepoContext;
  /** Returns whether there are repositories. */
  warm(): Promise<boolean>;
  /** Warms immediately, then at regular intervals. Returns a function that stops it. */
  start(): () => void;
}

const WARM_INTERVAL_MS = 15 * 60_000;

export function createRepoWarmer(
  repoServices: Pick<RepoServices, 'listRepos' | 'getCommits'>,
  digestStore: Pick<RepoDigestStore, 'load'>,
): RepoWarmer {
  let context: RepoContext = { manifest: '', compactRepoMap: '' };
  async function warm(): Promise<boolean> {
    const digest = await digestStore.load();
    const manifest = await buildRepoManifest(repoServices, digest?.repoMap).catch(() => '');
    context = { manifest, compactRepoMap: digest?.repoMap || context.compactRepoMap };
    return manifest !== '';
  }
  return { read: () => context, warm, start: () => startRepeating(warm, WARM_INTERVAL_MS) };
}
