/*
 * Builds the one context object that agent runs read, and hands it to the IPC channels for chat,
 * surfacing and card chat. Much of it is getters over `late`, whose fields may still be empty at
 * this point, so the context can exist before the config store or the memory does.
 * `createAgentContext` comes first and `registerAgentChannels` gets its result. Because the
 * channels hold the same object, they share its failed topics and warmed architectures.
 */
import { join } from 'node:path';

import { registerCardChatIpc } from '../../agent/cards/cardChatChannel.ts';
import { registerChatIpc } from '../../agent/chat/channels.ts';
import { registerSurfacingIpc } from '../../agent/surfacing/channels.ts';
import type { ConnectorClients } from '../../core/connectors/connectorDeps.ts';
import type { AgentContext } from '../../core/context/agentContext.ts';
import {
  type CaptureStampSources,
  createCaptureStampResolver,
} from '../../core/context/captureStamps.ts';
import type { Readable } from '../../core/providers/inferenceRouting.ts';
import type { LlmStatusStore } from '../../core/providers/llmStatus.ts';
import { resolveAgentCliPath } from '../../core/run/agentCliPath.ts';
import { createInteractionsDump } from '../../core/run/interactionsDump.ts';
import { createCaptureSessionStamper } from '../../core/telemetry/captureSession.ts';
import { registerUxEventIpc } from '../../core/telemetry/channels.ts';
import type { RepoServices } from '../../core/tools/localRepoServices.ts';
import { calendarService } from '../../data/outlookBridge/calendarService.ts';
import type { SecureKeyStore } from '../../data/secureStore/keyStore.ts';
import type { ProviderId } from '../../models/providerIds.ts';
import type { AppParts } from '../appParts.ts';
import type { ProjectContext } from './projectContext.ts';

interface ContextParts extends Pick<
  CaptureStampSources,
  'costModeSettings' | 'inferenceModeSettings'
> {
  readonly statusStore: LlmStatusStore;
  /**
   * Undefined if the store could not be created at startup, so runs have to cope without it.
   */
  readonly keyStore: SecureKeyStore | undefined;
  /** The provider as agent runs see it. */
  readonly providerSettings: Readable<ProviderId>;
  readonly repoServices: RepoServices;
  readonly connectorClients: ConnectorClients;
  readonly projectContext: ProjectContext;
}

/** Creates what all model runs of the page share. */
export function createAgentContext(
  { shell, capture, telemetry, late }: AppParts,
  { projectContext, inferenceModeSettings, ...parts }: ContextParts,
): AgentContext {
  // Taken from `parts` and not in the signature, because both must also reach the context through
  // the spread below. `projectContext` and `inferenceModeSettings` are taken out there, so the
  // spread doesn't carry them.
  const { providerSettings, costModeSettings } = parts;
  // Looks the store up at each call, so a store that is set later is found without building the
  // context again. Gives undefined as long as there is none.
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
        // Passes the store itself, not its bundle, and again only when asked, since it may not be
        // set yet.
        getConfigStore: () => late.activeConfigStore,
      }),
    ),
    getMemory: () => late.memory,
    getSelfName: (userId) => late.selfNames?.of(userId),
    calendar: calendarService,
    grabFrame: capture.grabFrame,
    warmed: projectContext.warmed,
    discovery: projectContext.discovery,
    failedTopics: new Set(),
    handoffsDir: join(shell.app.getPath('documents'), 'Kelvo', 'handoffs'),
  };
}

/** Each group of channels is a line here. Live transcription has its own step. */
export function registerAgentChannels({ router }: AppParts, context: AgentContext): void {
  registerChatIpc(router, context);
  registerSurfacingIpc(router, context);
  registerCardChatIpc(router, context);
  registerUxEventIpc(router, context.telemetry);
  console.log('[KELVO Desktop] Local agent IPC registered');
}
