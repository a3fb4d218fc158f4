/*
 * Connects three message channels to handlers that are built once, at registration. The window
 * handler and the probe share one source of keys, and both window paths write through the same
 * records. The capture session goes to the fused path alone and lives as long as the registration,
 * so context from one window is still there for the next.
 */
import type { MessageRouter } from '../../bridge/router.ts';
import { userIdOf } from '../../shared/input.ts';
import { createAsrKeys } from './apiKeys.ts';
import { createCalloutProbe } from './calloutProbe.ts';
import { resolveFrameCadenceConfig } from './context/frameCadence.ts';
import { createFusedCaptureSession } from './context/fusedCaptureSession.ts';
import type { LiveAsrDeps } from './liveAsrDeps.ts';
import { createWindowHandler, currentPlan } from './window/answerWindow.ts';
import { createFusedPath } from './window/fusedPath.ts';
import { createPlainPath } from './window/plainPath.ts';
import { createWindowRecords } from './window/windowRecords.ts';

/** Handles a capture's windows, and the probes between them. */
export function registerLiveAsrIpc(router: MessageRouter, deps: LiveAsrDeps): void {
  const { env = process.env, telemetry } = deps;
  const keys = createAsrKeys(deps.keyStore, env);
  const records = createWindowRecords(deps);
  const session = createFusedCaptureSession({
    frameCadence: resolveFrameCadenceConfig(env),
    failedTopics: deps.failedTopics,
    env,
  });
  const answerWindow = createWindowHandler(deps, keys, {
    fused: createFusedPath(deps, session, records),
    plain: createPlainPath(records),
  });
  // `mayListen` is a function, so the plan can be looked up when a probe asks and need not be the
  // one in force at registration.
  const answerProbe = createCalloutProbe({
    // If another provider transcribes the meeting, Google must not hear it.
    mayListen: () => currentPlan(deps).requiresGoogleKey,
    resolveGoogleKey: keys.google,
    telemetry,
    env,
  });

  router.handle('live-asr:window', (_event, request) => answerWindow(request));
  router.handle('live-asr:callout-probe', (_event, request) => answerProbe(request));
  // Without a user id the answer is false, and the keeper is not asked.
  router.handle('live-asr:is-behind', (_event, request) => {
    const userId = userIdOf(request);
    return { isBehind: userId !== undefined && deps.keeper.isBehind(userId) };
  });
}
