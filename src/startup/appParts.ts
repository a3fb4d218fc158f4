import type { BrowseToolDeps } from '../agent/browse/browseTool.ts';
import type { CodingAgent } from '../agent/codingAgent/codingAgent.ts';
import type { SelfNames } from '../agent/mobile/context/selfNames.ts';
import type { MessageRouter } from '../bridge/router.ts';
import type { Readable } from '../core/providers/inferenceRouting.ts';
import type { SignedInAccount } from '../data/account/signedInAccount.ts';
import type { ConfigStore } from '../data/config/configStore.ts';
import type { MemoryManager } from '../data/memory/memoryManager.ts';
import type { ScreenCapture } from '../data/screen/screenCapture.ts';
import type { ProviderSettings } from '../data/secureStore/providerSettings.ts';
import type { UserId } from '../shared/ids.ts';
import type { TelemetrySink } from '../shared/telemetry.ts';
import type { DesktopShell } from '../shell/types.ts';
import type { AppRuntime, BuildFlavour } from '../trust/appRuntime.ts';
import type { FirstRunDisclosure } from '../window/firstRunDisclosure.ts';
import type { MainWindow } from '../window/mainWindow.ts';
import type { Stops } from './stopOrder.ts';

/** What exists before the shell is ready, for all later steps. */
export interface AppParts {
  readonly shell: DesktopShell;
  readonly flavour: BuildFlavour;
  readonly runtime: AppRuntime;
  readonly userDataFolder: string;
  /** The built script that exposes the bridge to a window's page. */
  readonly pageScriptPath: string;
  readonly codingPageUrl: string;
  /** Guarded. Nothing may register on the shell's router in any other way. */
  readonly router: MessageRouter;
  readonly account: SignedInAccount;
  readonly telemetry: TelemetrySink;
  readonly capture: ScreenCapture;
  readonly mainWindow: MainWindow;
  readonly stops: Stops;
  readonly late: LateParts;
}

/**
 * Components of the ready sequence that earlier ones need. Each is read when it is used. It is
 * undefined before its step has run, and if its step failed.
 */
export interface LateParts {
  providerSettings?: ProviderSettings | undefined;
  /** Whether Kelvo may look at the shared screen. */
  screenCaptureSettings?: Readable<boolean> | undefined;
  disclosure?: FirstRunDisclosure | undefined;
  /** The configuration that stays unchanged during a capture. */
  activeConfigStore?: ConfigStore | undefined;
  memory?: MemoryManager | undefined;
  selfNames?: SelfNames | undefined;
  codingAgent?: CodingAgent | undefined;
  /** The browser for phone answers. */
  browse?: BrowseToolDeps | undefined;
  /** Starts what a user needs when their capture starts. */
  onUserCaptures?: (userId: UserId) => void;
  /** Prepares the day for the phone that is about to be paired. */
  onPairing?: () => void;
  /** Shows what the updater held back during a capture or a coding run. */
  offerUpdate?: () => void;
}
