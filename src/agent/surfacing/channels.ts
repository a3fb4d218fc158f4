import { callingPage } from '../../bridge/callingPage.ts';
import type { MessageRouter } from '../../bridge/router.ts';
import type { AgentContext } from '../../core/context/agentContext.ts';
import { createCaptureBreakerSlot } from '../../core/run/breaker.ts';
import { withContext } from '../../core/telemetry/eventLog.ts';
import { errorText } from '../../shared/errors.ts';
import type { MeetingId } from '../../shared/ids.ts';
import { resolveCaptureStartBriefContext } from './briefEvent.ts';
import { createFoundTopicsSlot } from './foundTopics.ts';
import type { LiveSurfaceDeps } from './liveSurfaceTypes.ts';
import { runLiveSurface } from './runLiveSurface.ts';
import type { LiveSurfaceResult } from './surfaceRun.ts';
import {
  type AskKelvoRequest,
  type LiveSurfaceRequest,
  readAskKelvoRequest,
  readLiveSurfaceRequest,
} from './surfacingRequest.ts';
import { cardStoreOf, surfacingSources } from './surfacingSources.ts';

type RunDeps = Pick<LiveSurfaceDeps, 'onEvent' | 'connectorBreaker' | 'foundTopics'>;

/**
 * Makes cards during a meeting. Any number of runs may be in progress at the same time, and each runs
 * to its end.
 */
export function registerSurfacingIpc(router: MessageRouter, context: AgentContext): void {
  const breakers = createCaptureBreakerSlot();
  /** A work tool that is down stays switched off for all runs of the meeting. */
  const breakerOf = (meetingId: MeetingId | undefined) =>
    meetingId ? breakers.forMeeting(meetingId, context.keyStore) : undefined;

  const foundTopicsOf = createFoundTopicsSlot();

  router.handle('live-surface:run', (event, input) => {
    const page = callingPage(event);
    const request = readLiveSurfaceRequest(input);
    const { requestId, userId, meetingId, transcriptWindow } = request;
    const foundTopics = foundTopicsOf(userId, meetingId);
    return answered(
      surfaceLive(context, request, {
        onEvent(step) {
          foundTopics.note(`srf_${requestId}`, transcriptWindow, step);
          page.push('live-surface:event', { requestId, event: step });
        },
        connectorBreaker: breakerOf(meetingId),
        foundTopics,
      }),
    );
  });
  router.handle('ask-kelvo:run', (event, input) => {
    const page = callingPage(event);
    const request = readAskKelvoRequest(input);
    if ('refused' in request) return { ok: false, error: request.refused };
    const { requestId, meetingId } = request;
    return answered(
      answerQuestion(context, request, {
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
  context: AgentContext,
  request: LiveSurfaceRequest,
  run: RunDeps,
): Promise<Pick<LiveSurfaceResult, 'topicDetected'>> {
  const { requestId, userId, meetingId, detect, triggerWindowMs, recentCards } = request;
  const cardId = `srf_${requestId}`;
  const telemetry = withContext(context.telemetry, { meetingId, cardId });
  context.emitCaptureSession(meetingId, { userId });
  const { input, deps } = await surfacingSources(context, request);

  const event = request.captureStartBrief
    ? await resolveCaptureStartBriefContext(context.calendar, Date.now())
    : undefined;
  if (request.captureStartBrief && !event) {
    // Without an invitation, a card could say nothing specific, and the start of a meeting is when it
    // is most likely to be read.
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
  if (detect) context.failedTopics.delete(detect.topic);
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
      onEvent(step) {
        if (detect && step.type === 'error') context.failedTopics.add(detect.topic);
        run.onEvent(step);
      },
      telemetry,
      statusStore: context.statusStore,
      grabFrame: context.grabFrame,
      persistCard: cardStoreOf(context, request, {
        id: cardId,
        ...(affectsUser !== undefined && { affectsUser }),
      }),
    },
  );
}

async function answerQuestion(
  context: AgentContext,
  request: AskKelvoRequest,
  run: RunDeps,
): Promise<LiveSurfaceResult> {
  const { requestId, userQuery } = request;
  const { input, deps } = await surfacingSources(context, request);
  return await runLiveSurface(
    { ...input, explicitQuery: userQuery },
    {
      ...deps,
      ...run,
      telemetry: context.telemetry,
      // A typed question also tests whether the provider works again. If it does, the live runs resume
      // too.
      statusStore: { ...context.statusStore, get: () => undefined },
      persistCard: cardStoreOf(context, request, {
        id: `ask_${requestId}`,
        isRequested: true,
        requestedQuery: userQuery,
      }),
    },
  );
}
