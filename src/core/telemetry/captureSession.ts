import type { MeetingId, UserId } from '../../shared/ids.ts';
import type { TelemetryEvent, TelemetrySink } from '../../shared/telemetry.ts';

/** The configuration that a capture runs with. */
export interface CaptureStamps {
  readonly bundleVersion?: string | undefined;
  readonly detectModel?: string | undefined;
  readonly gatherModel?: string | undefined;
  readonly provider?: string | undefined;
  readonly costMode?: string | undefined;
  readonly perceptionMode?: 'two_stage' | 'local_fused' | 'cloud_fused' | undefined;
  readonly inferenceMode?: string | undefined;
}

/** Marks a meeting's capture in the event log, once per meeting in this process. */
export type StampCaptureSession = (
  meetingId: MeetingId | undefined,
  extras?: { readonly userId?: UserId | undefined },
) => void;

export function createCaptureSessionStamper(
  telemetry: TelemetrySink,
  resolveStamps: () => CaptureStamps,
): StampCaptureSession {
  const stamped = new Set<string>();
  return (meetingId, extras) => {
    if (!meetingId || stamped.has(meetingId)) return;
    stamped.add(meetingId);
    try {
      void telemetry.emit(captureSessionEvent(meetingId, extras?.userId, resolveStamps()));
    } catch {
      // The capture continues without its marker.
    }
  };
}

function captureSessionEvent(
  meetingId: MeetingId,
  userId: UserId | undefined,
  stamps: CaptureStamps,
): TelemetryEvent {
  return {
    kind: 'capture_session',
    meetingId,
    // An explicit null means "no experiment"; a missing field would mean nothing.
    abArm: null,
    userId: userId || undefined,
    bundleVersion: stamps.bundleVersion || undefined,
    detectModel: stamps.detectModel || undefined,
    gatherModel: stamps.gatherModel || undefined,
    provider: stamps.provider || undefined,
    costMode: stamps.costMode || undefined,
    perceptionMode: stamps.perceptionMode,
    inferenceMode: stamps.inferenceMode || undefined,
  };
}
