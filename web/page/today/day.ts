import type { BriefingFeedItem, ScheduledMeeting } from '../../../src/agent/briefing/feed.ts';
import { reasonOf } from '../../../src/ui/messages.ts';
import { call, NotAvailable } from '../bridge.ts';
import type { Session } from '../session.ts';

export interface DayMeeting extends BriefingFeedItem {
  /** Its briefing is still to come. */
  readonly isPreparing: boolean;
}

interface DayState {
  /**
   * The remaining meetings of the day, or those of the next working day. Undefined until the calendar
   * has been read once.
   */
  readonly meetings: readonly DayMeeting[] | undefined;
  readonly isReading: boolean;
  /** Why the calendar couldn't be read the last time. Empty if unknown. */
  readonly failure: string | undefined;
}

/** The meetings that Kelvo prepares, shared by everything that shows or needs them. */
export interface Day {
  readonly state: DayState;
  listen(listener: () => void): void;
  /**
   * Reads the calendar again, and has missing briefings prepared. Returns what the calendar says. For
   * reads that nobody is waiting for, `exceptFailed` avoids paying for failed briefings again, and
   * includes what comes before the day that is being prepared.
   */
  read(options?: { readonly exceptFailed?: boolean }): Promise<readonly ScheduledMeeting[]>;
}

interface Reading {
  /** The id of its request. */
  readonly id: string;
  readonly exceptFailed: boolean;
}

export function createDay({ bridge, account }: Session): Day {
  const listeners: (() => void)[] = [];
  /** Reads that are waiting for the calendar. */
  const readings = new Map<string, (meetings: readonly ScheduledMeeting[]) => void>();
  let latest: Reading | undefined;
  let state: DayState = { meetings: undefined, isReading: false, failure: undefined };
  const set = (change: Partial<DayState>): void => {
    state = { ...state, ...change };
    for (const listener of listeners) listener();
  };

  const toMeeting = (item: BriefingFeedItem): DayMeeting => {
    // If nobody asked, what they see stays until there is something new.
    const shown = latest?.exceptFailed
      ? state.meetings?.find(({ id, isPreparing }) => id === item.id && !isPreparing)
      : undefined;
    const briefing = item.briefing ?? shown?.briefing ?? null;
    return { ...item, briefing, isPreparing: !item.briefing && !shown };
  };

  bridge.briefing.onEvent(({ requestId, event }) => {
    if (event.type === 'events') {
      readings.get(requestId)?.([...(event.earlier ?? []), ...event.events]);
    }
    // A later read reports everything again.
    if (requestId !== latest?.id) return;
    if (event.type === 'events') {
      set({ meetings: event.events.map(toMeeting), isReading: false, failure: undefined });
    } else if (event.type === 'briefing') {
      const { eventId, briefing } = event;
      const meetings = state.meetings?.map((each) =>
        each.id === eventId ? { ...each, briefing, isPreparing: false } : each,
      );
      set({ meetings });
    } else if (event.type === 'error') {
      set({ isReading: false, failure: '' });
    }
  });

  const run = async (reading: Reading): Promise<void> => {
    let failure: string | undefined;
    try {
      await call(bridge.briefing.run(account.id, reading.id, reading.exceptFailed));
    } catch (error) {
      failure = error instanceof NotAvailable ? 'Not available yet.' : reasonOf(error);
    }
    readings.get(reading.id)?.([]);
    readings.delete(reading.id);
    if (reading !== latest) return;
    const meetings = state.meetings?.map((each) => ({ ...each, isPreparing: false }));
    set({ meetings, isReading: false, ...(failure !== undefined && { failure }) });
  };

  return {
    get state() {
      return state;
    },
    listen: (listener) => void listeners.push(listener),
    read({ exceptFailed = false } = {}) {
      const reading = { id: crypto.randomUUID(), exceptFailed };
      latest = reading;
      set({ isReading: true });
      return new Promise((resolve) => {
        readings.set(reading.id, resolve);
        void run(reading);
      });
    },
  };
}
