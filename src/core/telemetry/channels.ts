import type { MessageRouter } from '../../bridge/router.ts';
import type { TelemetrySink } from '../../shared/telemetry.ts';
import { sanitizeUxEvent } from './uxEvents.ts';

/** The page's only access to the event log. Anything invalid is silently dropped. */
export function registerUxEventIpc(router: MessageRouter, telemetry: TelemetrySink): void {
  router.on('telemetry:ux-event', (_event, raw) => {
    const event = sanitizeUxEvent(raw);
    if (event) void telemetry.emit(event);
  });
}
