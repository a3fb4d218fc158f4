import type { BridgeHost } from '../shell/bridgeHost.ts';
import { appBridgeAllowedFor, documentUrl } from '../trust/appOrigin.ts';
import {
  applyCorpusRecordingPolicy,
  bakeoffRecordEnabled,
  resolveBuildFlavour,
} from '../trust/recordingSwitches.ts';
import { RUN_MODE_VARIABLE } from '../trust/runMode.ts';
import { makeBridge } from './makeBridge.ts';
import { BRIDGE_NAME, CODING_PAGE_BRIDGE_NAME, CODING_PAGE_PATH, DESKTOP_FLAG } from './names.ts';
import { CODING_PAGE_BRIDGE, DESKTOP_BRIDGE } from './table.ts';

/**
 * Runs before the scripts of every document in the program's windows, and decides by the document's
 * address which API the page gets. It shares no environment with the main process, so it also has to
 * apply the recording policy itself.
 */
export function exposeToPage(host: BridgeHost | undefined): void {
  const flavour = resolveBuildFlavour({
    appIsPackaged: host?.isPackaged,
    execPath: host?.execPath,
    platform: host?.platform,
  });
  const env = { ...host?.env };
  applyCorpusRecordingPolicy(env, flavour);
  const isRecording = bakeoffRecordEnabled(env);
  console.info(
    `[KELVO pageScript] flavour=${flavour} · corpus bridge ${isRecording ? 'EXPOSED' : 'WITHHELD'} (must agree with main's banner)`,
  );
  if (!host) return;

  if (appBridgeAllowedFor(host.pageUrl, host.argv)) {
    const { corpus, ...members } = DESKTOP_BRIDGE;
    const bridge = makeBridge(isRecording ? { ...members, corpus } : members, host);
    // Only a development build can be in test mode, whatever the environment says.
    if (flavour === 'dev' && env[RUN_MODE_VARIABLE] === 'test') {
      const nothingToDo = () => Promise.resolve();
      bridge['enableLoopbackAudio'] = nothingToDo;
      bridge['disableLoopbackAudio'] = nothingToDo;
    }
    host.expose(BRIDGE_NAME, {
      ...bridge,
      [DESKTOP_FLAG]: true,
      platform: host.platform,
      appVersion: env.npm_package_version ?? '1.0.0',
    });
  }

  const page = documentUrl(host.pageUrl);
  if (page.startsWith('file:') && page.endsWith(CODING_PAGE_PATH)) {
    host.expose(CODING_PAGE_BRIDGE_NAME, makeBridge(CODING_PAGE_BRIDGE, host));
  }
}
