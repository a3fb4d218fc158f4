/**
 * Some accounts may only send ten requests a minute, and a live meeting needs them first. Once a vendor
 * has refused one for that reason, runs that nobody is waiting for take turns, one run after the other,
 * and each leaves half of the minute to others.
 */
import { setTimeout as wait } from 'node:timers/promises';

import type { ProviderId } from '../../../models/providerIds.ts';
import { createQueue } from '../../../shared/queue.ts';
import type { Patience } from '../askUntilAnswered.ts';
import type { ToolLoopRequest } from '../contracts.ts';

const SPACING_MS = 12_000;
/** How long a refusal shows that the account is a small one. */
const LIMITED_FOR_MS = 10 * 60_000;

const limitedAt = new Map<ProviderId, number>();
const queues = new Map<ProviderId, ReturnType<typeof createQueue>>();

/** Returns whether nobody is waiting for the run yet. */
export const isForLater = ({ role }: Pick<ToolLoopRequest, 'role'>): boolean => role === 'briefing';

/** Returns how long each of the run's requests may wait if the vendor refuses it for now. */
export const patienceOf = (request: Pick<ToolLoopRequest, 'role'>): Patience =>
  isForLater(request) ? 'minutes' : 'minute';

/** Call this if the vendor refuses a request because there were too many. */
export function noteRateLimit(provider: ProviderId): void {
  limitedAt.set(provider, Date.now());
}

/** The turns of one run for later. */
interface LaterRun {
  /** Waits until the run may send its next request. */
  turn(): Promise<void>;
  /** Lets the next run begin. */
  end(): void;
}

export function createLaterRun(provider: ProviderId): LaterRun {
  let isOver = false;
  let endTurn: (() => void) | undefined;
  const queue = queues.get(provider) ?? createQueue();
  queues.set(provider, queue);
  return {
    async turn() {
      if (Date.now() - (limitedAt.get(provider) ?? 0) > LIMITED_FOR_MS) return;
      if (!endTurn) {
        await new Promise<void>((begin) => {
          const hold = (end: () => void): void => {
            endTurn = end;
            if (isOver) end();
            begin();
          };
          void queue(() => new Promise<void>(hold));
        });
      }
      await wait(SPACING_MS);
    },
    end() {
      isOver = true;
      endTurn?.();
    },
  };
}
