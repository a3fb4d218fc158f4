/*
 * Builds an agent context with real stores for repositories, model status and discovery, but
 * without memory, calendar entries, captured frames or environment variables. Telemetry events and
 * interaction records end up in two arrays that are returned beside the context, so a caller can
 * inspect what a run has emitted. Whatever `more` contains replaces the defaults, because it is
 * spread last.
 */
import { join } from 'node:path';

import { createDefaultRepositories } from '../../data/localRepoServer/repositories.ts';
import type { ServiceKey } from '../../data/secureStore/serviceKeys.ts';
import type { ProviderId } from '../../models/providerIds.ts';
import type { TelemetryEvent } from '../../shared/telemetry.ts';
import { createConnectorClients } from '../connectors/connectors.ts';
import { createLlmStatusStore } from '../providers/llmStatus.ts';
import type { InteractionRecord } from '../run/interactionRecord.ts';
import { createRepoServices } from '../tools/localRepoServices.ts';
import type { AgentContext } from './agentContext.ts';
import { createStaticDiscoveryCache } from './staticDiscovery.ts';
import { createWarmedArchitectures } from './warmedArchitecture.ts';

/**
 * Returns the context that the page's runs share. It is empty, and stores everything below `folder`.
 * `keys` is the key store, and can be changed at will.
 */
export function newTestContext(
  folder: string,
  provider: ProviderId,
  keys: Partial<Record<ServiceKey, string>> = {},
  more: Partial<AgentContext> = {},
) {
  // Stays empty if `more` brings its own `telemetry`; the same holds for `interactions` below.
  const events: TelemetryEvent[] = [];
  const interactions: InteractionRecord[] = [];
  const context: AgentContext = {
    keyStore: { get: (service) => keys[service] ?? null },
    providerSettings: { get: () => provider },
    getBundle: () => undefined,
    statusStore: createLlmStatusStore(),
    telemetry: { emit: async (event) => void events.push(event) },
    interactions: { dir: folder, append: async (record) => void interactions.push(record) },
    emitCaptureSession: () => undefined,
    // Without a memory, `meetingsOf` resolves to undefined for every user.
    getMemory: () => undefined,
    // `userNameOf` asks this only if the environment names nobody. The empty `env` below keeps it
    // from falling back to `process.env`, so the machine's own variables can't leak in.
    getSelfName: () => undefined,
    connectorClients: createConnectorClients(),
    repoServices: createRepoServices(createDefaultRepositories(folder)),
    calendar: {
      listRange: async () => [],
      listToday: async () => [],
      attendeeNamesForEvent: async () => [],
    },
    grabFrame: async () => ({ frame: null }),
    warmed: createWarmedArchitectures(),
    // A busy machine may need longer than a card would wait.
    discovery: createStaticDiscoveryCache({ limitMs: 60_000 }),
    failedTopics: new Set(),
    handoffsDir: join(folder, 'handoffs'),
    env: {},
    ...more,
  };
  return { context, events, interactions };
}
