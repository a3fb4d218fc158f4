import { type Env, envText } from '../shared/env.ts';
import { asRecord, type UnknownRecord } from '../shared/input.ts';
import type { ModelId } from './modelTable.ts';
import type { ProviderId } from './providerIds.ts';

/** The jobs for which a model is chosen. Signed overrides may name exactly these. */
export type ModelRole =
  | 'chat'
  | 'surfacingDetect'
  | 'surfacingGather'
  | 'briefing'
  | 'cardChat'
  | 'conversationAnswer'
  | 'enrichment'
  | 'browse';

/** The local server always answers with the model that it was started with. */
const LOCAL_MODEL_TAG = 'gemma-4-12b';

/** The built-in model of each role. An empty string means that the provider has none for it. */
export const MODEL_REGISTRY: Readonly<
  Record<ModelRole, { readonly [Provider in ProviderId]: ModelId<Provider> | '' }>
> = {
  chat: {
    anthropic: 'claude-sonnet-4-6',
    openai: 'gpt-5.6-luna',
    google: 'gemini-3.6-flash',
    local: LOCAL_MODEL_TAG,
  },
  surfacingDetect: {
    anthropic: 'claude-haiku-4-5',
    openai: 'gpt-5.6-luna',
    google: 'gemini-3.1-flash-lite',
    local: LOCAL_MODEL_TAG,
  },
  surfacingGather: {
    anthropic: 'claude-sonnet-4-6',
    openai: 'gpt-5.6-luna',
    google: 'gemini-3-flash-preview',
    local: LOCAL_MODEL_TAG,
  },
  briefing: {
    anthropic: 'claude-sonnet-4-6',
    openai: 'gpt-5.6-luna',
    google: 'gemini-3.6-flash',
    local: LOCAL_MODEL_TAG,
  },
  cardChat: {
    anthropic: 'claude-sonnet-4-6',
    openai: 'gpt-5.6-luna',
    google: 'gemini-3.6-flash',
    local: LOCAL_MODEL_TAG,
  },
  conversationAnswer: {
    anthropic: 'claude-opus-4-8',
    openai: 'gpt-5.6-sol',
    google: 'gemini-3.8-flash',
    local: LOCAL_MODEL_TAG,
  },
  enrichment: {
    anthropic: 'claude-opus-4-8',
    openai: 'gpt-5.6-sol',
    google: 'gemini-4-argon',
    local: LOCAL_MODEL_TAG,
  },
  browse: { anthropic: '', openai: '', google: 'gemini-3.8-flash', local: '' },
};

/** The first variable that is set wins, for every provider. */
const ROLE_ENV_OVERRIDE: Readonly<Record<ModelRole, readonly string[]>> = {
  chat: ['KELVO_CHAT_MODEL', 'KELVO_AGENT_MODEL'],
  surfacingDetect: ['KELVO_SURFACE_DETECT_MODEL'],
  surfacingGather: ['KELVO_SURFACE_GATHER_MODEL'],
  briefing: ['KELVO_BRIEFING_MODEL'],
  cardChat: ['KELVO_SURFACE_GATHER_MODEL'],
  conversationAnswer: ['KELVO_CONVERSATION_MODEL'],
  enrichment: ['KELVO_ENRICHMENT_MODEL'],
  browse: ['KELVO_BROWSE_MODEL'],
};

/**
 * Models pushed by the signed configuration: role to provider to model id. Each value is validated when
 * it is read.
 */
export type BundleModels = UnknownRecord;

/**
 * Returns the model for a role: the environment's, or the pushed one, or the built-in one. Call it for
 * every use, with the provider that is about to be called.
 */
export function resolveRoleModel(
  role: ModelRole,
  env: Env = process.env,
  provider: string | undefined,
  bundleModels?: BundleModels,
): string {
  for (const name of ROLE_ENV_OVERRIDE[role]) {
    const model = envText(env, name);
    if (model !== undefined) return model;
  }
  const column = normalizeProvider(provider);
  const pushed = asRecord(bundleModels?.[role])[column];
  if (typeof pushed === 'string' && pushed.trim() !== '') return pushed;
  return MODEL_REGISTRY[role][column];
}

/** Returns the built-in model, as a fallback if a pushed or overridden one is unknown. */
export function builtInRoleModel(role: ModelRole, provider: string | undefined): string {
  return MODEL_REGISTRY[role][normalizeProvider(provider)];
}

/** Computer use needs Gemini, whichever provider the main run has. */
export function resolveBrowseModel(env: Env = process.env, bundleModels?: BundleModels): string {
  return resolveRoleModel('browse', env, 'google', bundleModels);
}

function normalizeProvider(provider: string | undefined): ProviderId {
  return provider === 'openai' || provider === 'google' || provider === 'local'
    ? provider
    : 'anthropic';
}
