import { clampTimerMs } from '../shared/env.ts';
import { errorText } from '../shared/errors.ts';
import type { ShellUpdater } from '../shell/types.ts';
import { type AppPolicy, isBelowMinimum } from './appPolicy.ts';

export type UpdaterPort = Omit<ShellUpdater, 'setLog'>;

/** What the forced-update window shows. */
export interface BlockState {
  readonly downloadUrl: string;
  /** The new version, if it has already been downloaded. */
  readonly readyVersion: string | undefined;
}

interface UpdateControllerOptions {
  readonly updater: UpdaterPort;
  isCaptureActive(): boolean;
  /** Asks whether to restart with the new version now. */
  promptRestart(version: string): Promise<boolean>;
  /** If false, nothing is checked, changed or shown. */
  readonly enabled: boolean;
  readonly initialDelayMs?: number;
  readonly intervalMs?: number;
  readonly log?: (message: string) => void;
  /** Blocks a version that is no longer supported. */
  readonly forced?: {
    readonly currentVersion: string;
    fetchPolicy(): Promise<AppPolicy | undefined>;
    showBlock(state: BlockState): void;
    readonly policyDelayMs?: number;
  };
}

/** Keeps the program up to date, but never disturbs a capture. */
export interface UpdateController {
  /** Starts checking. Returns a function that stops it. */
  start(): () => void;
  /** Shows what was held back during the capture. */
  onCaptureEnded(): void;
  installNow(): void;
}

const SIX_HOURS_MS = 6 * 60 * 60_000;

export function createUpdateController(options: UpdateControllerOptions): UpdateController {
  const { updater, isCaptureActive, forced, log = () => undefined } = options;
  const declinedVersions = new Set<string>();
  let pendingVersion: string | undefined;
  let isPromptOpen = false;
  let required: AppPolicy | undefined;

  async function checkForUpdate(): Promise<void> {
    try {
      const update = await updater.checkForUpdates();
      // A failed download is reported as an error of the updater.
      update?.downloadPromise?.catch(() => undefined);
    } catch (error) {
      log(`update check failed: ${errorText(error)}`);
    }
  }

  async function checkPolicy(): Promise<void> {
    if (!forced) return;
    let policy: AppPolicy | undefined;
    try {
      policy = await forced.fetchPolicy();
    } catch (error) {
      log(`app-policy check failed: ${errorText(error)}`);
    }
    if (!policy || !isBelowMinimum(forced.currentVersion, policy.minSupportedVersion)) return;
    const isNew = required === undefined;
    required = policy;
    if (isNew) {
      log(`update required: ${forced.currentVersion} < ${policy.minSupportedVersion}`);
      void checkForUpdate();
    }
    block();
  }

  function block(): void {
    if (!required) return;
    if (isCaptureActive()) {
      log('update required — block held back, capture in progress');
      return;
    }
    try {
      forced?.showBlock({ downloadUrl: required.downloadUrl, readyVersion: pendingVersion });
    } catch (error) {
      log(`update required — block could not be shown: ${errorText(error)}`);
    }
  }

  async function offer(): Promise<void> {
    if (required) {
      block();
      return;
    }
    const version = pendingVersion;
    if (version === undefined || isPromptOpen || declinedVersions.has(version)) return;
    if (isHeldBack(version)) return;
    isPromptOpen = true;
    try {
      if (!(await options.promptRestart(version))) {
        declinedVersions.add(version);
        log(`update ${version} deferred to next quit`);
      } else if (!isHeldBack(version)) {
        log(`installing update ${version} now`);
        updater.quitAndInstall();
      }
    } catch (error) {
      log(`update prompt failed: ${errorText(error)}`);
    } finally {
      isPromptOpen = false;
    }
  }

  /**
   * Checked before the prompt and after its answer, since a capture may have started while it was open.
   */
  function isHeldBack(version: string): boolean {
    const isHeld = isCaptureActive();
    if (isHeld) log(`update ${version} downloaded — held back, capture in progress`);
    return isHeld;
  }

  return {
    start() {
      if (!options.enabled) return () => undefined;
      updater.autoDownload = true;
      updater.autoInstallOnAppQuit = true;
      updater.onDownloaded(({ version }) => {
        pendingVersion = version;
        void offer();
      });
      updater.onError((error) => log(`updater error: ${errorText(error)}`));

      const { initialDelayMs = 60_000, intervalMs = SIX_HOURS_MS } = options;
      const firstCheck = setTimeout(() => void checkForUpdate(), clampTimerMs(initialDelayMs));
      const firstPolicyCheck =
        forced && setTimeout(() => void checkPolicy(), clampTimerMs(forced.policyDelayMs ?? 5000));
      const laterChecks = setInterval(() => {
        void checkForUpdate();
        void checkPolicy();
      }, clampTimerMs(intervalMs));
      return () => {
        clearTimeout(firstCheck);
        clearTimeout(firstPolicyCheck);
        clearInterval(laterChecks);
      };
    },
    onCaptureEnded: () => void offer(),
    installNow: () => updater.quitAndInstall(),
  };
}
