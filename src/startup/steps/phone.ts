/*
 * Builds one relay client and hands it to everything that talks to the phone: the publisher of the
 * evening bundle, the Q&A drain, the question consumer and the doorbell. Each of the three
 * registrations has its own guard, so if one fails, the others still run. The warmers are created
 * between them because answers use both. What other steps provide is read from `late` only when a
 * question needs it.
 */
import { bindBriefingGenerate } from '../../agent/briefing/bindBriefing.ts';
import { createMobileAnswerRunAnswer } from '../../agent/mobile/answer/answerQuestion.ts';
import { createCalendarWarmer } from '../../agent/mobile/context/calendarSnapshot.ts';
import { createRepoWarmer } from '../../agent/mobile/context/repoWarmer.ts';
import { createStoreBoundProviders } from '../../agent/mobile/evening/bundleProviders.ts';
import { registerMobilePublisher } from '../../agent/mobile/evening/channels.ts';
import { createMyOpenTicketsFetcher } from '../../agent/mobile/evening/openTickets.ts';
import { createDefaultPublishStateStore } from '../../agent/mobile/publishState.ts';
import {
  registerMobileQaDrain,
  registerMobileQaIpc,
  registerMobileQuestionConsumer,
} from '../../agent/mobile/questions/channels.ts';
import { createRelayClient } from '../../agent/mobile/relay/relayClient.ts';
import type { AgentContext } from '../../core/context/agentContext.ts';
import type { MemoryManager } from '../../data/memory/memoryManager.ts';
import type { AppParts } from '../appParts.ts';
import { guarded } from '../guardedStep.ts';
import { startDoorbell } from './doorbell.ts';
import type { ProjectContext } from './projectContext.ts';

/**
 * Starts everything for the paired phone: its questions, what it has settled, and its evening bundle.
 */
export async function startPhone(
  app: AppParts,
  {
    context,
    manager,
    projectContext,
  }: {
    readonly context: AgentContext;
    readonly manager: MemoryManager;
    readonly projectContext: ProjectContext;
  },
): Promise<void> {
  const { router, runtime, account, telemetry, userDataFolder, mainWindow, stops, late } = app;
  const { calendar, repoServices, connectorClients, keyStore } = context;
  const { digestStore, warmArchitectureForCapture } = projectContext;
  const relay = createRelayClient({ relayUrl: runtime.relayUrl, account });
  const state = await createDefaultPublishStateStore(userDataFolder);
  // Subscribed before the publisher is registered, because the publisher works with the same
  // state.
  account.onCurrent(({ userId }) => state.noteUser(userId));
  const common = { account, relay, manager, telemetry };

  await guarded('Failed to register the phone bundle publisher', () => {
    const fetchMyOpenTickets = createMyOpenTicketsFetcher({
      jira: connectorClients.jira,
      keyStore,
    });
    const publisher = registerMobilePublisher(router, {
      ...common,
      state,
      // Called with a memory and a day, so each bundle gets providers of its own. `day` is spread
      // first and can't replace the members that follow it.
      providersFor: (memory, day) =>
        createStoreBoundProviders({
          ...day,
          memory,
          calendar,
          digestStore,
          fetchMyOpenTickets,
          generateBriefing: bindBriefingGenerate(context, memory),
        }),
    });
    stops.set('mobilePublisher', publisher.stop);
    // From now on, showing the pairing code reaches the publisher. If this guard fails earlier,
    // the hook stays empty and pairing goes on without it.
    late.onPairing = publisher.onPairing;
    console.log('[KELVO Desktop] Mobile bundle publisher registered (evening scheduled publish)');
  });
  await guarded('Failed to register the phone Q&A drain', () => {
    registerMobileQaIpc(router, { manager });
    // What the registration returns is itself the stop function, so it is stored as it is.
    stops.set('mobileQaDrain', registerMobileQaDrain(router, common));
    console.log('[KELVO Desktop] Mobile Q&A dispatch drain registered (relay → cardStore)');
  });

  // Created outside the guards so that the question consumer below can be given both, even if the
  // steps above have failed.
  const calendarWarmer = createCalendarWarmer(calendar);
  const repoWarmer = createRepoWarmer(repoServices, digestStore);
  // Warming waits for the main window, to leave startup alone. The stop function exists only from
  // then on, so until the window is up there is no entry in `stops`.
  void mainWindow.isUp.then(() => stops.set('calendarWarmer', calendarWarmer.start()));
  console.log('[KELVO Desktop] Calendar snapshot warmer registered');
  void mainWindow.isUp.then(() => stops.set('repoManifestWarmer', repoWarmer.start()));
  console.log('[KELVO Desktop] Repo manifest warmer registered');
  await guarded('Failed to register the phone question consumer', () => {
    const runAnswer = createMobileAnswerRunAnswer(context, {
      calendarWarmer,
      repoWarmer,
      // The coding agent may be started after this step. It is looked up for each question, and
      // without it there is no reader.
      getCodingSessions: (userId) => late.codingAgent?.reader(userId),
      getBrowse: () => late.browse,
      onMemoryChanged: warmArchitectureForCapture,
    });
    const { consumer, stop } = registerMobileQuestionConsumer(router, { ...common, runAnswer });
    stops.set('mobileQuestions', stop);
    console.log('[KELVO Desktop] Mobile question consumer registered');
    // One ring serves two queues, the questions and the requests for coding sessions, since it
    // doesn't say which of them has something new. Neither is waited for.
    const onDoorbell = (): void => {
      void consumer.drainOnce('doorbell');
      late.codingAgent?.drain();
    };
    // Comes last, and within the same guard, because a ring needs the consumer. If registering
    // that fails, no doorbell is started.
    startDoorbell(app, { relay, onDoorbell });
  });
}
