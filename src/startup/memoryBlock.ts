/*
 * Opens the memory and connects to it the page's channels, the phone and the enrichment of
 * meetings. The manager is the pivot: if creating it fails, `guarded` yields undefined, and
 * `needed` then throws within each step that depends on it, whose own guard logs the skip. What
 * other components look up later goes into the shared `late` object.
 */
import { join } from 'node:path';

import type { AttendeeSeeder } from '../agent/asr/roster/attendeeSeeder.ts';
import type { TranscriptKeeper } from '../agent/asr/window/transcriptKeeper.ts';
import { registerBriefingIpc } from '../agent/briefing/channels.ts';
import { registerCardCorrectionIpc, registerCardStoreIpc } from '../agent/cards/channels.ts';
import { createEnrichMeeting } from '../agent/enrichment/enrichMeeting.ts';
import { createSelfNames } from '../agent/mobile/context/selfNames.ts';
import { registerVoiceprintIpc } from '../agent/speaker/channels.ts';
import { speakersHeardIn, voiceprintDbFor } from '../agent/speaker/memoryAccess.ts';
import type { VoicePriorSessions } from '../agent/speaker/voicePriorSessions.ts';
import type { AgentContext } from '../core/context/agentContext.ts';
import { registerMemoryIpc } from '../data/memory/channels.ts';
import { createMemoryManager } from '../data/memory/memoryManager.ts';
import { createProjectMemoryImporter } from '../data/memory/projectMemoryImport.ts';
import type { SecureKeyStore } from '../data/secureStore/keyStore.ts';
import { createSettingsFile } from '../shared/settingsFile.ts';
import type { AppParts } from './appParts.ts';
import { guarded, needed } from './guardedStep.ts';
import { startCoding } from './steps/codingAgent.ts';
import { startPhone } from './steps/phone.ts';
import { type ProjectContext, warmEachUser } from './steps/projectContext.ts';
import { startTelemetry } from './steps/telemetry.ts';

/**
 * A field that may be undefined stands for a step that failed or was left out. The steps below
 * decide for themselves whether they can do without it.
 */
interface EarlierParts {
  readonly voices: VoicePriorSessions | undefined;
  readonly transcriptKeeper: TranscriptKeeper;
  readonly attendeeSeeder: AttendeeSeeder | undefined;
  readonly keyStore: SecureKeyStore | undefined;
  readonly projectContext: ProjectContext;
  readonly context: AgentContext;
}

/**
 * Creates everything that depends on the engineer's memory or on the back end, in this order. Each step
 * has its own guard. If one fails, or lacks the result of an earlier one, only that step is left out.
 */
export async function startMemoryBlock(
  app: AppParts,
  { voices, transcriptKeeper, attendeeSeeder, keyStore, projectContext, context }: EarlierParts,
): Promise<void> {
  const { router, runtime, account, telemetry, userDataFolder, late } = app;
  const { webAppUrl, isDev } = runtime;

  await startTelemetry(app, keyStore);
  late.selfNames = createSelfNames(
    account,
    createSettingsFile(join(userDataFolder, 'self-name.json')),
  );
  const manager = await guarded('Failed to initialize memory manager', () =>
    createMemoryManager({ userDataDir: userDataFolder, webAppUrl, account, telemetry }),
  );
  // Assigned even if creation failed, so whoever reads `late.memory` must expect undefined.
  late.memory = manager;
  // Not earlier, because the page has only sent its last words by then.
  if (manager) app.shell.app.on('will-quit', manager.closeAll);
  // Runs without a manager too, as it needs just the account and the project context.
  warmEachUser(account, projectContext);
  console.log('[KELVO Desktop] Memory head warmer registered (launch + user-change warm)');
  await guarded('Failed to register memory IPC', () => {
    // Called inside the guard on purpose. Without a manager it throws "skipped, because there is
    // no memory manager" before any memory channel is registered, and the log shows that text
    // after "Failed to register memory IPC". Called outside, it would reject the whole block and
    // stop the steps below.
    const memory = needed(manager, 'memory manager');
    // `waitingOf`, `getBundle`, `forUser` and `warmArchitectureForCapture` are handed over
    // detached from their objects, so they must not rely on `this`.
    registerMemoryIpc(router, {
      manager: memory,
      isDev,
      enrichMeeting: createEnrichMeeting({
        keyStore,
        providerSettings: context.providerSettings,
        manager: memory,
        unstoredLines: transcriptKeeper.waitingOf,
        getBundle: context.getBundle,
        telemetry,
      }),
      migrateProjectMemory: createProjectMemoryImporter({ forUser: memory.forUser, webAppUrl }),
      onMemoryChanged: projectContext.warmArchitectureForCapture,
    });
    console.log('[KELVO Desktop] Memory manager ready (per-user; enrichment cutover live)');
  });
  await guarded('Failed to register briefing IPC', () => {
    registerBriefingIpc(router, context, needed(manager, 'memory manager'));
    console.log('[KELVO Desktop] Briefing IPC registered (on-device today-prep)');
  });
  // Both registrations share one guard. If the second throws, the channels of the first stay
  // registered, but the success line isn't logged.
  await guarded('Failed to register card store IPC', () => {
    const memory = needed(manager, 'memory manager');
    registerCardStoreIpc(router, { manager: memory });
    registerCardCorrectionIpc(router, {
      manager: memory,
      onMemoryChanged: projectContext.warmArchitectureForCapture,
    });
    console.log('[KELVO Desktop] Card store IPC registered (on-device card persistence)');
  });
  await guarded('Failed to register voiceprint IPC', () => {
    const memory = needed(manager, 'memory manager');
    // Both `needed(voices, …)` calls run while this object is built, so a failed live
    // transcription leaves out all the voiceprint channels, even with a working memory.
    registerVoiceprintIpc(router, {
      dbFor: (userId) => voiceprintDbFor(memory, userId),
      voicesFor: needed(voices, 'live transcription').meetingVoicesFor,
      hasModel: needed(voices, 'live transcription').hasModel,
      // The user plays no part in this lookup, which goes by the meeting and the present time.
      // Without a seeder, or without a result, the list is empty.
      attendeesFor: async (_userId, meetingId) =>
        (await attendeeSeeder?.(meetingId, Date.now())) ?? [],
      speakersHeardIn: (userId, meetingId) => speakersHeardIn(memory, userId, meetingId),
    });
    console.log('[KELVO Desktop] Voiceprint IPC registered (on-device speaker enrolment)');
  });
  await guarded('Failed to initialize the phone', () =>
    startPhone(app, { context, manager: needed(manager, 'memory manager'), projectContext }),
  );
  // Takes no manager, so the coding agent is attempted even if the memory has failed.
  await guarded('Failed to initialize coding agent', () => startCoding(app, context));
}
