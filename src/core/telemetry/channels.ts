import type { MessageRouter } from '../../bridge/router.ts';
import type { TelemetrySink } from '../../shared/telemetry.ts';
import { sanitizeUxEvent } from './uxEvents.ts';

/** The only way from the page into the event log. What doesn't pass is dropped without a word. */
export function registerUxEventIpc(router: MessageRouter, telemetry: TelemetrySink): void {
  router.on('telemetry:ux-event', (_event, raw) => {
    const event = sanitizeUxEvent(raw);
    if (event) void telemetry.emit(event);
  });
}
