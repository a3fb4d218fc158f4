/*
 * Collects from the agent context what a card run works with, and builds the function that stores
 * its card. The result of `surfacingSources` has two halves: `input` holds the material about the
 * meeting and the codebase, `deps` the engine, models, prompts, limits and searchable sources.
 * `cardStoreOf` is called separately, with the details that the caller already knows about the
 * card.
 */
import type { AgentContext } from '../../core/context/agentContext.ts';
import { connectorsOf, meetingsOf } from '../../core/context/runSources.ts';
import { resolveEngine } from '../../core/run/engine.ts';
import { DEFAULT_BUNDLE, resolveSystemPrompt } from '../../data/config/builtInBundle.ts';
import type { StoredCardPayload } from '../../data/memory/card.ts';
import { saveCard } from '../../data/memory/cardStore.ts';
import { resolveModeKnobs } from '../../data/secureStore/costModes.ts';
import { resolveRoleModel } from '../../models/roleModels.ts';
import type { LiveSurfaceDeps } from './liveSurfaceTypes.ts';
import type { SurfacingRequest } from './surfacingRequest.ts';

/**
 * Returns the current state that every run for a page's card starts from. Call it when the request
 * arrives. Only the repositories, projects and spaces may still be loading.
 */
export async function surfacingSources(context: AgentContext, request: SurfacingRequest) {
  const { userId, meetingId, transcriptWindow, alreadySurfacedTitles } = request;
  const { repoServices, interactions } = context;
  const engine = resolveEngine('surfacingGather', context);
  const bundle = context.getBundle();
  const connectors = connectorsOf(context);
  const { head, identity, repoMap } = context.warmed.read(userId);
  const input = {
    transcriptWindow,
    alreadySurfacedTitles,
    discoveredContext: context.discovery.get({ repoServices, connectors }),
    architectureMap: head,
    projectIdentity: identity,
  };
  const deps = {
    engine,
    detectModel: resolveRoleModel('surfacingDetect', context.env, engine.provider, bundle?.models),
    maxTurns: resolveModeKnobs(context.costModeSettings?.get()).maxTurns,
    gatherSystemPrompt: resolveSystemPrompt(bundle, 'surfacingGather'),
    detectSystemPrompt: resolveSystemPrompt(bundle, 'surfacingDetect'),
    bundleVersion: bundle?.version ?? DEFAULT_BUNDLE.version,
    interactions,
    meetingId,
  };
  // This is the only wait. All the settings above have been read by then, so a change made while
  // it lasts can't reach this run.
  const meetings = await meetingsOf(context, userId, meetingId);
  // An empty map becomes undefined, so that it counts as missing.
  const sources = { repoServices, connectors, compactRepoMap: repoMap || undefined, meetings };
  return { input, deps: { ...deps, sources } };
}

/**
 * Returns what stores a run's card with these details, or undefined if nobody could find the card
 * again.
 */
export function cardStoreOf(
  { getMemory }: AgentContext,
  { userId, meetingId }: SurfacingRequest,
  stored: Pick<StoredCardPayload, 'id' | 'affectsUser' | 'isRequested' | 'requestedQuery'>,
): LiveSurfaceDeps['persistCard'] {
  const memory = getMemory();
  if (!memory || !userId || !meetingId) return undefined;
  // The user's database is requested only once there is a card. `stored` is spread last, so its id
  // and flags win over fields of the same name in the card. If saving fails, the promise rejects
  // and no id is returned.
  return async (card) => {
    const { db } = await memory.forUser(userId);
    await saveCard(db, { userId, meetingId, card: { ...card, ...stored } });
    return stored.id;
  };
}
