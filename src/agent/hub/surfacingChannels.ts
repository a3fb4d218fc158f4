import type { MessageRouter } from '../../bridge/router.ts';
import { errorText } from '../../shared/errors.ts';
import { createCaptureBreakerSlot } from '../connectors/breaker.ts';
import { resolveCaptureStartBriefContext } from '../surfacing/briefEvent.ts';
import type { LiveSurfaceDeps } from '../surfacing/run/liveSurfaceTypes.ts';
import { runLiveSurface } from '../surfacing/run/runLiveSurface.ts';
import type { LiveSurfaceResult } from '../surfacing/run/surfaceRun.ts';
import { withContext } from '../telemetry/eventLog.ts';
import { askingPage } from './askingPage.ts';
import type { HubContext } from './hubContext.ts';
import {
  type AskKelvoRequest,
  type LiveSurfaceRequest,
  readAskKelvoRequest,
  readLiveSurfaceRequest,
} from './surfacingRequest.ts';
import { cardStoreOf, surfacingSources } from './surfacingSources.ts';

type RunDeps = Pick<LiveSurfaceDeps, 'onEvent' | 'connectorBreaker'>;

/** Cards during a meeting. Any number of runs may go on at once, and each goes on to its end. */
export function registerSurfacingIpc(router: MessageRouter, hub: HubContext): void {
  const breakers = createCaptureBreakerSlot();
  /** A work tool that is down stays cut off for all runs of the meeting. */
  const breakerOf = (meetingId: string | undefined) =>
    meetingId ? breakers.forMeeting(meetingId) : undefined;

  router.handle('live-surface:run', (event, input) => {
    const page = askingPage(event);
    const request = readLiveSurfaceRequest(input);
    const { requestId, meetingId } = request;
    return answered(
      surfaceLive(hub, request, {
        onEvent: (step) => page.push('live-surface:event', { requestId, event: step }),
        connectorBreaker: breakerOf(meetingId),
      }),
    );
  });
  router.handle('ask-kelvo:run', (event, input) => {
    const page = askingPage(event);
    const request = readAskKelvoRequest(input);
    if ('refused' in request) return { ok: false, error: request.refused };
    const { requestId, meetingId } = request;
    return answered(
      answerQuestion(hub, request, {
        onEvent: (step) => page.push('ask-kelvo:event', { requestId, event: step }),
        connectorBreaker: breakerOf(meetingId),
      }),
    );
  });
}

async function answered(run: Promise<Pick<LiveSurfaceResult, 'topicDetected'>>) {
  try {
    const { topicDetected } = await run;
    return { ok: true, topicDetected } as const;
  } catch (error) {
    return { ok: false, error: errorText(error) } as const;
  }
}

async function surfaceLive(
  hub: HubContext,
  request: LiveSurfaceRequest,
  run: RunDeps,
): Promise<Pick<LiveSurfaceResult, 'topicDetected'>> {
  const { requestId, userId, meetingId, detect, triggerWindowMs, recentCards } = request;
  const cardId = `srf_${requestId}`;
  const telemetry = withContext(hub.telemetry, { meetingId, cardId });
  hub.emitCaptureSession(meetingId, { userId });
  const { input, deps } = await surfacingSources(hub, request);

  const event = request.captureStartBrief
    ? await resolveCaptureStartBriefContext(hub.calendar, Date.now())
    : undefined;
  if (request.captureStartBrief && !event) {
    // Without an invite a card could say nothing in particular, where it would be read most.
    run.onEvent({ type: 'no_topic', timestamp: Date.now() });
    run.onEvent({ type: 'complete', timestamp: Date.now() });
    await telemetry.emit({
      kind: 'live_surface',
      runId: `brief_${requestId}`,
      ok: true,
      topicDetected: false,
      durationMs: 0,
      captureStartBrief: true,
      errorCode: 'NO_CALENDAR_MATCH',
      provider: deps.engine.provider,
    });
    return { topicDetected: false };
  }

  const affectsUser = detect?.affectsUser;
  return await runLiveSurface(
    {
      ...input,
      recentCards,
      screenChangeTriggered: request.screenChangeTriggered,
      precomputedDetect: detect,
      triggerWindowMs,
      captureStartBrief: event && {
        event,
        jiraProjects: (await input.discoveredContext).jiraProjects,
      },
    },
    {
      ...deps,
      ...run,
      telemetry,
      statusStore: hub.statusStore,
      grabFrame: hub.grabFrame,
      persistCard: cardStoreOf(hub, request, {
        id: cardId,
        ...(affectsUser !== undefined && { affectsUser }),
      }),
    },
  );
}

async function answerQuestion(
  hub: HubContext,
  request: AskKelvoRequest,
  run: RunDeps,
): Promise<LiveSurfaceResult> {
  const { requestId, userQuery } = request;
  const { input, deps } = await surfacingSources(hub, request);
  return await runLiveSurface(
    { ...input, explicitQuery: userQuery },
    {
      ...deps,
      ...run,
      telemetry: hub.telemetry,
      // Whoever asks wants to know whether it works again; if it does, the live runs go on too.
      statusStore: { ...hub.statusStore, get: () => undefined },
      persistCard: cardStoreOf(hub, request, {
        id: `ask_${requestId}`,
        isRequested: true,
        requestedQuery: userQuery,
      }),
    },
  );
}
