import { DEFAULT_BUNDLE, resolveSystemPrompt } from '../../config/builtInBundle.ts';
import { saveCard } from '../../memory/cardStore.ts';
import { resolveRoleModel } from '../providers/roleModels.ts';
import { resolveEngine } from '../run/engine.ts';
import type { StoredCardPayload } from '../surfacing/cardPayload.ts';
import { resolveModeKnobs } from '../surfacing/costModes.ts';
import type { LiveSurfaceDeps } from '../surfacing/run/liveSurfaceTypes.ts';
import type { HubContext } from './hubContext.ts';
import { connectorsOf, meetingsOf } from './runSources.ts';
import type { SurfacingRequest } from './surfacingRequest.ts';

/**
 * What every run that makes a card for the page starts from, as it is now: call it as the request
 * arrives. Only the repositories, projects and spaces may still be on their way.
 */
export async function surfacingSources(hub: HubContext, request: SurfacingRequest) {
  const { userId, meetingId, transcriptWindow, alreadySurfacedTitles } = request;
  const { repoServices, interactions } = hub;
  const engine = resolveEngine('surfacingGather', hub);
  const bundle = hub.getBundle();
  const connectors = connectorsOf(hub);
  const { head, identity, repoMap } = hub.warmed.read(userId);
  const input = {
    transcriptWindow,
    alreadySurfacedTitles,
    discoveredContext: hub.discovery.get({ repoServices, connectors }),
    architectureMap: head,
    projectIdentity: identity,
  };
  const deps = {
    engine,
    detectModel: resolveRoleModel('surfacingDetect', hub.env, engine.provider, bundle?.models),
    maxTurns: resolveModeKnobs(hub.costModeSettings?.get()).maxTurns,
    gatherSystemPrompt: resolveSystemPrompt(bundle, 'surfacingGather'),
    detectSystemPrompt: resolveSystemPrompt(bundle, 'surfacingDetect'),
    bundleVersion: bundle?.version ?? DEFAULT_BUNDLE.version,
    interactions,
    meetingId,
  };
  const meetings = await meetingsOf(hub, userId, meetingId);
  const sources = { repoServices, connectors, compactRepoMap: repoMap || undefined, meetings };
  return { input, deps: { ...deps, sources } };
}

/** Stores a run's card with what is told here; none when nobody could find it again. */
export function cardStoreOf(
  { getMemory }: HubContext,
  { userId, meetingId }: SurfacingRequest,
  stored: Pick<StoredCardPayload, 'id' | 'affectsUser' | 'isRequested' | 'requestedQuery'>,
): LiveSurfaceDeps['persistCard'] {
  const memory = getMemory();
  if (!memory || !userId || !meetingId) return undefined;
  return async (card) => {
    const { db } = await memory.forUser(userId);
    await saveCard(db, { userId, meetingId, card: { ...card, ...stored } });
    return stored.id;
  };
}
