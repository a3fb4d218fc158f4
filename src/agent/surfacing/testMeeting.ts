import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { afterAll, beforeAll, beforeEach, vi } from 'vitest';

import type { ModelAsk, PreparedAnswer } from '../../../standins/models/answers.ts';
import type { ModelStandins } from '../../../standins/models/modelStandins.ts';
import type { ScriptedServer } from '../../../standins/models/scriptedServer.ts';
import { MODEL_KEYS, startTestModels } from '../../../standins/models/testModels.ts';
import { makeSampleRepository } from '../../../standins/repository/makeSampleRepository.ts';
import { cardAnswers } from '../../../standins/sampleMeeting/cardAnswers.ts';
import { SCRIPT } from '../../../standins/sampleMeeting/script.ts';
import { fetchFrom } from '../../../standins/services/sampleConnectors.ts';
import { SAMPLE_KEYS } from '../../../standins/services/sampleKeys.ts';
import { startServiceStandins } from '../../../standins/services/serviceStandins.ts';
import { createTestRouter } from '../../bridge/testRouter.ts';
import { createConnectorClients } from '../../core/connectors/connectors.ts';
import type { AgentContext } from '../../core/context/agentContext.ts';
import { newTestContext } from '../../core/context/testContext.ts';
import { newTestArchive } from '../../core/meetings/testArchive.ts';
import { createRepoServices, type RepoServices } from '../../core/tools/localRepoServices.ts';
import { createDefaultRepositories } from '../../data/localRepoServer/repositories.ts';
import { listCards } from '../../data/memory/cardStore.ts';
import type { MemoryManager } from '../../data/memory/memoryManager.ts';
import type { ProviderId } from '../../models/providerIds.ts';
import type { UnknownRecord } from '../../shared/input.ts';
import { newTestFolder } from '../../shared/testFolder.ts';
import { TestPage } from '../../shell/testPage.ts';
import { registerSurfacingIpc } from './channels.ts';
import type { SurfacingEnvelope, SurfacingEvent } from './surfacingEvents.ts';

/**
 * One line per utterance. Channel 1 is the engineer's, and the speaker is marked accordingly.
 */
const SAID = SCRIPT.map(
  ({ speaker, channel, text }) => `${speaker}${channel === 1 ? ' (engineer)' : ''}: ${text}`,
).join('\n');

/**
 * What the people in the sample meeting work with, for the tests in one file: vendors, tools and
 * repositories.
 */
interface SampleWorld {
  models: ModelStandins;
  services: ScriptedServer;
  repoServices: RepoServices;
  /** What the models were asked in the current test. */
  readonly asks: ModelAsk[];
  /** Replaces their usual answers. */
  sayInstead: PreparedAnswer | undefined;
}

/** Call this at the top of a file. Its members can be used once the tests run. */
export async function useSampleWorld(): Promise<SampleWorld> {
  // The cast hides that most members are still missing. The hooks set them on this object later,
  // so keep the object itself and don't destructure it while the file loads.
  const world = { asks: [] as ModelAsk[], sayInstead: undefined } as unknown as SampleWorld;
  // `sayInstead` is looked up at each ask, so a test can set it at any time. If it is unset or
  // returns undefined, `cardAnswers` applies.
  world.models = await startTestModels((ask) => {
    world.asks.push(ask);
    return world.sayInstead?.(ask);
  }, cardAnswers);
  let folder: string;
  beforeAll(async () => {
    vi.spyOn(console, 'error').mockImplementation(() => undefined);
    folder = await mkdtemp(join(tmpdir(), 'kelvo-cards-'));
    const repositories = createDefaultRepositories(folder);
    for (const name of ['order-service', 'storefront']) {
      await makeSampleRepository(join(folder, name));
      await repositories.repoConfigService.addRepo(join(folder, name));
    }
    world.repoServices = createRepoServices(repositories);
    world.services = await startServiceStandins();
  });
  afterAll(async () => {
    await world.services.close();
    await rm(folder, { recursive: true, force: true });
  });
  beforeEach(() => {
    // Emptied in place, because the callback above and the tests share this array.
    world.asks.length = 0;
    world.sayInstead = undefined;
  });
  return world;
}

/** Opens a page in the sample meeting, with a separate memory. */
export function openMeeting(
  { services, repoServices }: SampleWorld,
  provider: ProviderId = 'google',
  more: Partial<AgentContext> = {},
) {
  const archive = newTestArchive();
  const memory = { forUser: async () => archive.deps } as unknown as MemoryManager;
  const keys = { ...MODEL_KEYS, ...SAMPLE_KEYS };
  // `more` is spread last, so a test can replace any default, such as the memory or the connector
  // clients.
  const { context, events, interactions } = newTestContext(newTestFolder(), provider, keys, {
    connectorClients: createConnectorClients(fetchFrom(services.url)),
    repoServices,
    getMemory: () => memory,
    ...more,
  });
  const page = new TestPage();
  const router = createTestRouter(page.shellPage);
  registerSurfacingIpc(router, context);
  const pushed: SurfacingEvent[] = [];
  // Keeps the events of all runs in the order of arrival, without the ids of their requests.
  page.on('pushed', (_channel, { event }: SurfacingEnvelope) => pushed.push(event));
  // The fields that every request needs. What a test passes is spread after them and wins, so it
  // can change the user or the request's id.
  const usual = { userId: 'mira', meetingId: 'm1', transcriptWindow: SAID };
  return {
    archive,
    context,
    events,
    interactions,
    page,
    pushed,
    pushedTypes: () => pushed.map(({ type }) => type),
    // Without a `detect` in the request, the run has to find the topic itself.
    run: (request: UnknownRecord = {}) =>
      router.request('live-surface:run', { ...usual, requestId: 'r1', ...request }),
    ask: (userQuery: string, request: UnknownRecord = {}) =>
      router.request('ask-kelvo:run', { ...usual, requestId: 'a1', userQuery, ...request }),
    // Reads the default archive for this one user and meeting. Cards of other users, or in a
    // memory passed through `more`, don't show up here.
    stored: () => listCards(archive.deps.db, 'mira', 'm1').map(({ card }) => card),
  };
}
