import type { ConnectorClients } from '../../core/connectors/connectorDeps.ts';
import {
  createDefaultRepoDigestStore,
  type RepoDigestStore,
} from '../../core/context/repoDigestStore.ts';
import {
  createStaticDiscoveryCache,
  type StaticDiscoveryCache,
} from '../../core/context/staticDiscovery.ts';
import {
  createWarmedArchitectures,
  type WarmedArchitectures,
} from '../../core/context/warmedArchitecture.ts';
import {
  createWarmUpForUser,
  type WarmArchitectureForCapture,
} from '../../core/context/warmUpForUser.ts';
import type { Readable } from '../../core/providers/inferenceRouting.ts';
import type { RepoServices } from '../../core/tools/localRepoServices.ts';
import type { SecureKeyStore } from '../../data/secureStore/keyStore.ts';
import type { ProviderId } from '../../models/providerIds.ts';
import type { AppParts } from '../appParts.ts';
import type { PlainSettings } from './settings.ts';

/** What prompts start from. Runs read it, but never wait for it to be prepared. */
export interface ProjectContext {
  readonly warmed: WarmedArchitectures;
  readonly discovery: StaticDiscoveryCache;
  readonly digestStore: RepoDigestStore;
  /** Call this when a capture starts, and when a user's memory has changed. */
  readonly warmArchitectureForCapture: WarmArchitectureForCapture;
}

export function createProjectContext(
  { userDataFolder, late }: Pick<AppParts, 'userDataFolder' | 'late'>,
  parts: {
    readonly repoServices: RepoServices;
    readonly connectors: ConnectorClients;
    readonly keyStore: SecureKeyStore | undefined;
    /** The provider as agent runs see it. */
    readonly providerSettings: Readable<ProviderId>;
    readonly projectIdentitySettings: PlainSettings['projectIdentity'];
  },
): ProjectContext {
  const warmed = createWarmedArchitectures();
  const digestStore = createDefaultRepoDigestStore(userDataFolder);
  return {
    warmed,
    discovery: createStaticDiscoveryCache(),
    digestStore,
    warmArchitectureForCapture: createWarmUpForUser({
      ...parts,
      warmed,
      jira: parts.connectors.jira,
      digestStore,
      getMemory: () => late.memory,
      getBundleModels: () => late.activeConfigStore?.get()?.models,
    }),
  };
}

/**
 * Warms at the first sign-in and whenever the user changes, so that a head exists before any capture.
 */
export function warmEachUser(
  account: AppParts['account'],
  { warmArchitectureForCapture }: ProjectContext,
): void {
  let lastWarmed: string | undefined;
  account.onCurrent(({ userId }) => {
    // A renewed token reports the same user again.
    if (userId === lastWarmed) return;
    lastWarmed = userId;
    void warmArchitectureForCapture(userId);
  });
}
