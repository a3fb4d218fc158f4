import type { RepoDigestStore } from '../../../core/context/repoDigestStore.ts';
import type { RepoServices } from '../../../core/tools/localRepoServices.ts';
import { startRepeating } from '../../../shared/startRepeating.ts';
import { buildRepoManifest } from './repoManifest.ts';

/** What a question's prompt and tools start from about code. Empty texts until there is something. */
export interface RepoContext {
  readonly manifest: string;
  /** For questions that are asked before a user's own map was made. */
  readonly compactRepoMap: string;
}

/** Prepares it ahead of the questions, without a model. Repositories are the machine's, not a user's. */
export interface RepoWarmer {
  read(): RepoContext;
  /** Says whether there are repositories. */
  warm(): Promise<boolean>;
  /** Warms now and from then on; gives its stop. */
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
