import type { EffectiveBundle } from '../../data/config/configStore.ts';
import type { MemoryManager } from '../../data/memory/memoryManager.ts';
import type { CalendarService } from '../../data/outlookBridge/calendarService.ts';
import type { GrabFrame } from '../../data/screen/frameGrabber.ts';
import type { CostMode } from '../../data/secureStore/costModes.ts';
import type { UserId } from '../../shared/ids.ts';
import type { TelemetrySink } from '../../shared/telemetry.ts';
import type { ConnectorClients } from '../connectors/connectorDeps.ts';
import type { Readable } from '../providers/inferenceRouting.ts';
import type { LlmStatusStore } from '../providers/llmStatus.ts';
import type { EngineSources } from '../run/engine.ts';
import type { InteractionsDump } from '../run/interactionsDump.ts';
import type { StampCaptureSession } from '../telemetry/captureSession.ts';
import type { RepoServices } from '../tools/localRepoServices.ts';
import type { StaticDiscoveryCache } from './staticDiscovery.ts';
import type { WarmedArchitectures } from './warmedArchitecture.ts';

/**
 * What the page's model runs need from the rest of the program, on every channel. There is one per
 * process, and it stores nothing that can be changed in the settings.
 */
export interface AgentContext extends EngineSources {
  /** Returns undefined in test mode and if it couldn't be built. The built-in prompts are used then. */
  readonly getBundle: () => EffectiveBundle | undefined;
  readonly costModeSettings?: Readable<CostMode> | undefined;
  readonly statusStore: LlmStatusStore;
  readonly telemetry: TelemetrySink;
  /** Where the runs of all surfaces store their records with content. */
  readonly interactions: InteractionsDump;
  /** Marks a capture in the event log, once per meeting. */
  readonly emitCaptureSession: StampCaptureSession;

  /** Returns undefined until the memory is open. */
  readonly getMemory: () => Pick<MemoryManager, 'forUser'> | undefined;
  /**
   * Returns the user's own name, by default that of the signed-in user. Undefined until it is known.
   */
  readonly getSelfName: (userId?: UserId) => string | undefined;
  readonly connectorClients: ConnectorClients;
  readonly repoServices: RepoServices;
  readonly calendar: Pick<CalendarService, 'listRange' | 'listToday' | 'attendeeNamesForEvent'>;
  /** Returns what the engineer lets a run see of the shared screen. */
  readonly grabFrame: GrabFrame;
  readonly warmed: WarmedArchitectures;
  readonly discovery: StaticDiscoveryCache;
  /** The topics whose latest card failed, so that they may come up again. */
  readonly failedTopics: Set<string>;
  /** Where agents leave files for the engineer. Created with the first file. */
  readonly handoffsDir: string;
}
