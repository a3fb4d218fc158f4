import type { EffectiveBundle } from '../../data/config/configStore.ts';
import type { MemoryManager } from '../../data/memory/memoryManager.ts';
import type { CalendarService } from '../../data/outlookBridge/calendarService.ts';
import type { GrabFrame } from '../../data/screen/frameGrabber.ts';
import type { CostMode } from '../../data/secureStore/costModes.ts';
import type { UserId } from '../../shared/ids.ts';
import type { TelemetrySink } from '../../shared/telemetry.ts';
import type { createConnectorClients } from '../connectors/connectors.ts';
import type { Readable } from '../providers/inferenceRouting.ts';
import type { LlmStatusStore } from '../providers/llmStatus.ts';
import type { EngineSources } from '../run/engine.ts';
import type { InteractionsDump } from '../run/interactionsDump.ts';
import type { StampCaptureSession } from '../telemetry/captureSession.ts';
import type { RepoServices } from '../tools/localRepoServices.ts';
import type { StaticDiscoveryCache } from './staticDiscovery.ts';
import type { WarmedArchitectures } from './warmedArchitecture.ts';

/**
 * What the model runs that the page starts use of the rest of the program, whichever channel they come
 * by. There is one for the process, and it remembers nothing that Settings can change.
 */
export interface AgentContext extends EngineSources {
  /** None in test mode and when it could not be built: the built-in prompts hold then. */
  readonly getBundle: () => EffectiveBundle | undefined;
  readonly costModeSettings?: Readable<CostMode> | undefined;
  readonly statusStore: LlmStatusStore;
  readonly telemetry: TelemetrySink;
  /** Where the runs of all surfaces put their content records. */
  readonly interactions: InteractionsDump;
  /** Marks a capture in the event log, once for each meeting. */
  readonly emitCaptureSession: StampCaptureSession;

  /** None until the memory is up. */
  readonly getMemory: () => Pick<MemoryManager, 'forUser'> | undefined;
  /** The user's own name, of whoever is signed in unless given; none while it isn't known. */
  readonly getSelfName: (userId?: UserId) => string | undefined;
  readonly connectorClients: ReturnType<typeof createConnectorClients>;
  readonly repoServices: RepoServices;
  readonly calendar: Pick<CalendarService, 'listRange' | 'listToday' | 'attendeeNamesForEvent'>;
  /** What the engineer lets a run see of the shared screen. */
  readonly grabFrame: GrabFrame;
  readonly warmed: WarmedArchitectures;
  readonly discovery: StaticDiscoveryCache;
  /** Where agents leave files for the engineer; made when the first one is written. */
  readonly handoffsDir: string;
}
