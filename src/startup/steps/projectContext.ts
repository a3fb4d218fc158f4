import type { createConnectorClients } from '../../core/connectors/connectors.ts';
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

/** What prompts start from. Whoever runs a model reads it and never waits for it to be made. */
export interface ProjectContext {
  readonly warmed: WarmedArchitectures;
  readonly discovery: StaticDiscoveryCache;
  readonly digestStore: RepoDigestStore;
  /** Call it when a capture starts and when a user's memory has changed. */
  readonly warmArchitectureForCapture: WarmArchitectureForCapture;
}

export function createProjectContext(
  { userDataFolder, late }: Pick<AppParts, 'userDataFolder' | 'late'>,
  parts: {
    readonly repoServices: RepoServices;
    readonly connectors: ReturnType<typeof createConnectorClients>;
    readonly keyStore: SecureKeyStore | undefined;
    /** As agent runs see them. */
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

/** Warms at the first sign-in and at each change of user, so that a head is there before any capture. */
export function warmEachUser(
  account: AppParts['account'],
  { warmArchitectureForCapture }: ProjectContext,
): void {
  let lastWarmed: string | undefined;
  account.onCurrent(({ userId }) => {
    // A renewed token tells of the same user again.
    if (userId === lastWarmed) return;
    lastWarmed = userId;
    void warmArchitectureForCapture(userId);
  });
}
