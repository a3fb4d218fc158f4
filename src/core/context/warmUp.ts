import type { ProjectMemory } from '../../data/memory/projectMemory.ts';
import type { ProjectIdentity } from '../../data/prompts/projectIdentityBlock.ts';
import { errorText } from '../../shared/errors.ts';
import type { RepoServices } from '../tools/localRepoServices.ts';
import { composeArchitectureHead } from './architectureHead.ts';
import {
  deriveProjectIdentity,
  type IdentityEvidenceDoc,
  parseIdentityOverride,
} from './projectIdentity.ts';
import type { RepoDigest } from './repoDigest.ts';
import { isOutdated, repoFingerprint, type RepoDigestStore } from './repoDigestStore.ts';
import type { WarmedArchitecture } from './warmedArchitecture.ts';

const CONSULT_HEAD_MAX_CHARS = 24_000;

export interface ArchitectureWarmDeps {
  readonly repoServices: Pick<RepoServices, 'listRepos'>;
  readonly digestStore: RepoDigestStore;
  /** Gets the repositories' fingerprint. */
  readonly buildDigest: (fingerprint: string) => Promise<RepoDigest | undefined>;
  /** Called again for each write. */
  readonly loadProjectMemory: () => Promise<ProjectMemory>;
  readonly loadIdentityEvidence: () => Promise<readonly IdentityEvidenceDoc[]>;
  /** The engineer's own line. Blank if the identity should be derived. */
  readonly identityOverride: string;
  /** Returns the issue tracker's name for the board, or undefined if it can't say. */
  readonly resolveBoardName: (prefix: string) => Promise<string | undefined>;
  readonly setWarmed: (warmed: WarmedArchitecture) => void;
  readonly now?: () => number;
}

/**
 * Prepares what a user's prompts start from. Resolves once everything that the machine itself knows is
 * there. The board's name and a new digest of the repositories follow later, since a tracker may hang
 * and a model takes minutes. Never fails.
 */
export async function warmArchitectureHead(deps: ArchitectureWarmDeps): Promise<void> {
  const { digestStore, now = Date.now } = deps;
  try {
    const repos = await deps.repoServices.listRepos().catch(() => []);
    const fingerprint = repoFingerprint(repos);
    let identity = await findIdentity(deps, now());
    const cached = await digestStore.load();
    // A digest of other repositories or branches would mislead, but an old one is better than none.
    const isUsable = cached?.fingerprint === fingerprint;
    let digest: RepoDigest | undefined = isUsable ? cached : undefined;

    const write = async (): Promise<void> => {
      const projectMemory = await deps.loadProjectMemory();
      const input = { repoDigest: digest, projectMemory };
      deps.setWarmed({
        head: composeArchitectureHead(input),
        consultHead: composeArchitectureHead({ ...input, maxChars: CONSULT_HEAD_MAX_CHARS }),
        repoMap: digest?.repoMap ?? '',
        identity,
      });
    };
    const nameBoard = async (): Promise<void> => {
      if (identity?.origin !== 'derived' || !identity.dominant) return;
      const boardName = await deps.resolveBoardName(identity.dominant.prefix);
      if (!boardName) return;
      identity = { ...identity, boardName };
      await write();
    };
    const renewDigest = async (): Promise<void> => {
      const renewed = await digestStore.renew(fingerprint, () => deps.buildDigest(fingerprint));
      if (!renewed) return;
      const { archDigest, repoMap } = renewed;
      console.log(`[warm-digest] new digest: ${archDigest.length} + ${repoMap.length} characters`);
      digest = renewed;
      await write();
    };

    await write();
    const isStale = !cached || !isUsable || isOutdated(cached, now());
    console.log(
      `[warm-digest] repos=${repos.length} cached=${cached !== undefined} fingerprintMatch=${cached ? isUsable : 'n/a'} stale=${isStale}`,
    );
    nameBoard().catch(logFailure);
    if (isStale) renewDigest().catch(logFailure);
  } catch (error) {
    logFailure(error);
  }
}

/**
 * Returns the engineer's own line, or otherwise what their memory says. Everything else is useful even
 * without an identity.
 */
async function findIdentity(
  deps: Pick<ArchitectureWarmDeps, 'identityOverride' | 'loadIdentityEvidence'>,
  now: number,
): Promise<ProjectIdentity | null> {
  try {
    const own = parseIdentityOverride(deps.identityOverride);
    return own ?? deriveProjectIdentity({ docs: await deps.loadIdentityEvidence(), now });
  } catch (error) {
    console.warn('[warm-identity] derivation failed:', errorText(error));
    return null;
  }
}

function logFailure(error: unknown): void {
  console.warn('[warm-digest] warmArchitectureHead threw:', errorText(error));
}
