/*
 * Assembles the context that agent runs share and registers the IPC channels that work with it.
 * Values that may not exist yet, such as the config store, the memory and the names, are read from
 * `late` at the moment of use. Screen frames go through a check of the capture setting first.
 * `createHubContext` must run before `startAgentHub`, which passes the same object to chat,
 * surfacing and card chat, and only its telemetry to the UX events.
 */
import { join } from 'node:path';

import { registerChatIpc } from '../../agent/chat/channels.ts';
import type { createConnectorClients } from '../../agent/connectors/connectors.ts';
import { registerCardChatIpc } from '../../agent/hub/cardChatChannel.ts';
import {
  type CaptureStampSources,
  createCaptureStampResolver,
} from '../../agent/hub/captureStamps.ts';
import type { HubContext } from '../../agent/hub/hubContext.ts';
import { createInteractionsDump } from '../../agent/hub/interactionsDump.ts';
import { registerSurfacingIpc } from '../../agent/hub/surfacingChannels.ts';
import type { Readable } from '../../agent/providers/inferenceRouting.ts';
import type { LlmStatusStore } from '../../agent/providers/llmStatus.ts';
import type { ProviderId } from '../../agent/providers/providerIds.ts';
import { resolveAgentCliPath } from '../../agent/run/agentCliPath.ts';
import { createCaptureSessionStamper } from '../../agent/telemetry/captureSession.ts';
import { registerUxEventIpc } from '../../agent/telemetry/channels.ts';
import type { RepoServices } from '../../agent/tools/localRepoServices.ts';
import { calendarService } from '../../outlookBridge/calendarService.ts';
import { detectFrameCache } from '../../screenVision/detectFrameCache.ts';
import type { SecureKeyStore } from '../../secureStore/keyStore.ts';
import type { ScreenCaptureSettings } from '../../secureStore/screenCaptureSettings.ts';
import type { AppParts } from '../appParts.ts';
import type { ProjectContext } from './projectContext.ts';

/**
 * What must exist before the context can be built. Two members may be undefined: without
 * `keyStore` the context still gets built, and without `screenCaptureSettings` no frame is
 * captured.
 */
interface HubParts extends Pick<CaptureStampSources, 'costModeSettings' | 'inferenceModeSettings'> {
  readonly statusStore: LlmStatusStore;
  readonly keyStore: SecureKeyStore | undefined;
  /** As agent runs see them. */
  readonly providerSettings: Readable<ProviderId>;
  readonly repoServices: RepoServices;
  readonly connectorClients: ReturnType<typeof createConnectorClients>;
  readonly projectContext: ProjectContext;
  readonly screenCaptureSettings: ScreenCaptureSettings | undefined;
}

/** What all model runs of the page share. */
export function createHubContext(
  { shell, capture, telemetry, late }: AppParts,
  { projectContext, screenCaptureSettings, inferenceModeSettings, ...parts }: HubParts,
): HubContext {
  // These two are needed here and in the context, so they stay in `parts`. The three names taken
  // out in the signature don't get into the context as they are: they are used only to build other
  // members.
  const { providerSettings, costModeSettings } = parts;
  // A function and not a value, because the store may be set after this step. Until then the
  // bundle and its models are undefined.
  const getBundle = () => late.activeConfigStore?.get();
  return {
    ...parts,
    telemetry,
    interactions: createInteractionsDump(),
    getBundle,
    getBundleModels: () => getBundle()?.models,
    cliPath: resolveAgentCliPath(shell.app),
    emitCaptureSession: createCaptureSessionStamper(
      telemetry,
      createCaptureStampResolver({
        providerSettings,
        costModeSettings,
        inferenceModeSettings,
        getConfigStore: () => late.activeConfigStore,
      }),
    ),
    getMemory: () => late.memory,
    // Undefined while `late.selfNames` is not set, so a caller can't count on a name.
    getSelfName: (userId) => late.selfNames?.of(userId),
    calendar: calendarService,
    // Asks for the setting on every call, so a change counts from the next frame on. If it is off,
    // or there are no settings, nothing is captured and the answer is `{ frame: null }`, the same
    // shape as a capture without a frame. If it is on, what the cache holds for `triggerWindowMs`
    // goes along as `pinned`.
    grabFrame: async (triggerWindowMs) =>
      screenCaptureSettings?.get()
        ? await capture.grabFrame({ pinned: detectFrameCache.get(triggerWindowMs) })
        : { frame: null },
    warmed: projectContext.warmed,
    discovery: projectContext.discovery,
    handoffsDir: join(shell.app.getPath('documents'), 'Kelvo', 'handoffs'),
  };
}

/** Each family of channels is a line here. Live transcription has a step of its own. */
export function startAgentHub({ router }: AppParts, hub: HubContext): void {
  registerChatIpc(router, hub);
  registerSurfacingIpc(router, hub);
  registerCardChatIpc(router, hub);
  registerUxEventIpc(router, hub.telemetry);
  console.log('[KELVO Desktop] Local agent IPC registered');
}
