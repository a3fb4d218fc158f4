/*
 * Builds the app's components from the bottom up: stores and settings first, then the agent
 * context made from them, then transcription, memory and the window. A guarded step yields its
 * component or undefined, and later steps receive that result as it is. `late` carries components
 * to code that was set up before they existed. In test mode the repo channels, config store,
 * calendar lookup, memory block and updater are left out.
 */
import { createAttendeeSeeder } from '../agent/asr/roster/attendeeSeeder.ts';
import { createTranscriptKeeper } from '../agent/asr/window/transcriptKeeper.ts';
import { resolveAsrWindowMs } from '../agent/asr/windowLength.ts';
import { createConnectorClients } from '../core/connectors/connectors.ts';
import { registerLlmStatusIpc } from '../core/providers/channels.ts';
import { createEffectiveProviderSettings } from '../core/providers/inferenceRouting.ts';
import { createLlmStatusStore } from '../core/providers/llmStatus.ts';
import { createRepoServices } from '../core/tools/localRepoServices.ts';
import { createDefaultRepositories } from '../data/localRepoServer/repositories.ts';
import { calendarService } from '../data/outlookBridge/calendarService.ts';
import { printRecordingBanner } from '../data/recording/recordingBanner.ts';
import { installPermissionPolicy } from '../trust/permissionPolicy.ts';
import type { AppParts } from './appParts.ts';
import { guarded } from './guardedStep.ts';
import { startMemoryBlock } from './memoryBlock.ts';
import { createAgentContext, registerAgentChannels } from './steps/agentContext.ts';
import { startBrowse } from './steps/browse.ts';
import { startConfigStore } from './steps/configStore.ts';
import { startCorpusRecorder } from './steps/corpusRecorder.ts';
import { startDisclosure } from './steps/disclosure.ts';
import { startKeyStore } from './steps/keyStore.ts';
import { startLiveTranscription } from './steps/liveTranscription.ts';
import { startPairing } from './steps/pairing.ts';
import { createProjectContext } from './steps/projectContext.ts';
import { startRepos } from './steps/repos.ts';
import {
  startGlossary,
  startInferenceMode,
  startPlainSettings,
  startProvider,
} from './steps/settings.ts';
import { startSlackConnect } from './steps/slackConnect.ts';
import { startUpdater } from './steps/updater.ts';

/**
 * Creates every component once, in this order, and opens the window last, so that the page finds all
 * its channels. If a step fails, its component is left out and the others continue.
 */
export async function runReadySequence(app: AppParts): Promise<void> {
  const { shell, runtime, router, mainWindow, late } = app;
  // Installed before a window exists, so the first page already falls under it. The origin is
  // passed as a function and is read when needed.
  installPermissionPolicy(shell.defaultSession(), () => runtime.appOrigin);
  // Created in test mode too, because the agent's repo services below use it even when the repo
  // channels are left out.
  const repositories = createDefaultRepositories(app.userDataFolder);
  if (!runtime.isTestMode) {
    await guarded('Failed to register repo IPC', () => startRepos(app, repositories));
  }
  const corpusRecorder = await guarded('Failed to register corpus recorder IPC', () =>
    startCorpusRecorder(app),
  );
  printRecordingBanner(app.flavour);

  const statusStore = createLlmStatusStore();
  registerLlmStatusIpc(router, statusStore);
  // The key store comes before the provider settings, so it gets a function that looks them up in
  // `late`. Until they are assigned below, or if their step fails, that function returns
  // undefined.
  const keyStore = await startKeyStore(app, {
    statusStore,
    getProviderSettings: () => late.providerSettings,
  });
  startSlackConnect(app, keyStore);
  const providerSettings = await guarded('Failed to initialize provider settings', () =>
    startProvider(app),
  );
  late.providerSettings = providerSettings;
  const glossarySettings = await guarded('Failed to initialize glossary settings', () =>
    startGlossary(app),
  );
  // Needs both parts. If one is missing, pairing is passed over without a message here; the failed
  // step has already logged its own.
  if (keyStore && providerSettings) startPairing(app, { keyStore, providerSettings });
  // One failed setting doesn't reject this call, so single members of the result can be missing.
  const settings = await startPlainSettings(app);
  late.screenCaptureSettings = settings.screenCapture;
  const inferenceModeSettings = await guarded('Failed to initialize inference-mode settings', () =>
    startInferenceMode(app),
  );
  late.disclosure = await guarded('Failed to initialize first-run disclosure', () =>
    startDisclosure(app),
  );
  // Computed for each request, whereas the log line below shows the value at start-up.
  router.handle('asr-config:get', () => ({ windowMs: resolveAsrWindowMs() }));
  console.log(`[KELVO Desktop] ASR window: ${resolveAsrWindowMs()}ms`);
  if (!runtime.isTestMode) {
    late.activeConfigStore = await guarded('Failed to initialize config bundle store', () =>
      startConfigStore(app),
    );
  }

  // From here on, the project context and the agent context get this combined view instead of the
  // plain provider settings. Either input may be undefined if its step failed.
  const effectiveProvider = createEffectiveProviderSettings({
    providerSettings,
    inferenceModeSettings,
  });
  // The first read makes the system ask the engineer for permission, which must not happen in a test.
  const attendeeSeeder = runtime.isTestMode ? undefined : createAttendeeSeeder(calendarService);
  const repoServices = createRepoServices(repositories);
  const connectorClients = createConnectorClients();
  // Comes before the agent context, which takes it as an input. Both are given the same repo
  // services and connector clients.
  const projectContext = createProjectContext(app, {
    repoServices,
    connectors: connectorClients,
    keyStore,
    providerSettings: effectiveProvider,
    projectIdentitySettings: settings.projectIdentity,
  });
  const context = createAgentContext(app, {
    statusStore,
    keyStore,
    providerSettings: effectiveProvider,
    costModeSettings: settings.costMode,
    inferenceModeSettings,
    repoServices,
    connectorClients,
    projectContext,
  });
  // Only the channels are guarded. The context is created outside, so transcription and memory can
  // still use it if the registration fails.
  await guarded('Failed to register local agent IPC', () => registerAgentChannels(app, context));
  late.browse = await guarded('Failed to initialize browse settings', () =>
    startBrowse(app, keyStore),
  );
  // Created outside the guard, because live transcription and the memory block must share one
  // keeper. Enrichment asks it for lines that aren't stored yet, even if transcription has failed.
  const transcriptKeeper = createTranscriptKeeper();
  const voices = await guarded('Failed to register live ASR IPC', () =>
    startLiveTranscription(app, context, {
      glossarySettings,
      inferenceModeSettings,
      attendeeSeeder,
      getCorpusRecorder: () => corpusRecorder,
      keeper: transcriptKeeper,
    }),
  );
  // Set once the parts it calls exist. The seeder is asked without a meeting, for a moment one
  // transcription window ahead: with 30,000 ms, that is 30 seconds from now. `void` leaves both
  // promises unawaited, so the start of a capture isn't held up.
  late.onUserCaptures = (userId) => {
    voices?.endVoicePriorSessionsForUser(userId);
    void attendeeSeeder?.(undefined, Date.now() + resolveAsrWindowMs());
    void projectContext.warmArchitectureForCapture(userId);
  };
  if (!runtime.isTestMode) {
    // Awaited before the window opens. Otherwise the page could call a memory channel that has no
    // handler yet.
    await startMemoryBlock(app, {
      voices,
      transcriptKeeper,
      attendeeSeeder,
      keyStore,
      projectContext,
      context,
    });
  }

  mainWindow.open();
  if (!runtime.isTestMode) {
    // Comes after the window, so a slow or failing updater can't delay it.
    await guarded('Failed to initialize auto-update', () => startUpdater(app));
  }
}
