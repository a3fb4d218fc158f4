import type { SecureKeyStore } from '../../data/secureStore/keyStore.ts';
import type { ProviderId } from '../../models/providerIds.ts';
import {
  builtInRoleModel,
  type BundleModels,
  type ModelRole,
  resolveRoleModel,
} from '../../models/roleModels.ts';
import type { Env } from '../../shared/env.ts';
import type { Readable } from '../providers/inferenceRouting.ts';
import type { KeyedProvider } from '../providers/keyValidation.ts';
import { resolveProviderId } from '../providers/providerSelection.ts';
import { resolveRunKey } from '../providers/runKeys.ts';
import type { Engine } from './toolRun.ts';

/** Where a run's provider, key and model come from. */
export interface EngineSources {
  readonly keyStore?: Pick<SecureKeyStore, 'get'> | undefined;
  /** The provider as agent runs see it: "local" while all inference is local. */
  readonly providerSettings: Readable<ProviderId>;
  /** The models of the active configuration. */
  readonly getBundleModels?: (() => BundleModels | undefined) | undefined;
  /**
   * The result of `resolveAgentCliPath`. That function searches the disk, so it is called only once.
   */
  readonly cliPath?: string | undefined;
  readonly env?: Env | undefined;
}

/**
 * Returns the provider, key and model for the next run of a role. Call it again for each run, so that a
 * changed key or setting applies from the next one. A missing key is an empty string: `lacksKey`
 * detects it, and each surface reports it in its own words.
 */
export function resolveEngine(role: ModelRole, sources: EngineSources): Engine {
  const { keyStore, providerSettings, getBundleModels, cliPath, env = process.env } = sources;
  const provider = resolveProviderId(env, providerSettings.get());
  return {
    provider,
    model: resolveRoleModel(role, env, provider, getBundleModels?.()),
    fallbackModel: builtInRoleModel(role, provider),
    apiKey: resolveRunKey(provider, keyStore, env),
    cliPath,
  };
}

type Access = Pick<Engine, 'provider' | 'apiKey'>;

/** Returns whether a run would be refused because there is no key. The local server needs none. */
export function lacksKey(engine: Access): engine is Access & { readonly provider: KeyedProvider } {
  return engine.provider !== 'local' && engine.apiKey === '';
}
