/**
 * Some accounts may only send ten requests a minute, and a live meeting needs them first. If a vendor
 * refuses requests for that reason, runs that nobody is waiting for take turns, one run after the other,
 * and each leaves half of the minute to others. An account that has only touched a higher limit is soon
 * back at its usual pace.
 */
import { setTimeout as wait } from 'node:timers/promises';

import type { ProviderId } from '../../../models/providerIds.ts';
import type { Patience } from '../askUntilAnswered.ts';
import type { ToolLoopRequest } from '../contracts.ts';

const SPACING_MS = 12_000;
/** How long runs take turns once the vendor has refused requests again after a first pause. */
const LIMITED_FOR_MS = 10 * 60_000;
const CHECK_AGAIN_MS = 1000;

const MINUTE_MS = 60_000;
/** An account that gets this many answers in a minute has room for a meeting as well. */
const ENOUGH_A_MINUTE = 30;

/** What is known about the limits of an account. All times are in milliseconds. */
interface Account {
  /** The answers of the last minute. */
  answeredAt: readonly number[];
  refusedAt: number;
  limitedUntil: number;
  /** The run whose turn it is. */
  current?: LaterRun | undefined;
}

const accounts = new Map<ProviderId, Account>();

function accountOf(provider: ProviderId): Account {
  const known = accounts.get(provider) ?? { answeredAt: [], refusedAt: 0, limitedUntil: 0 };
  accounts.set(provider, known);
  return known;
}

/** Returns whether nobody is waiting for the run yet. */
export const isForLater = ({ role }: Pick<ToolLoopRequest, 'role'>): boolean => role === 'briefing';

/** Returns how long each of the run's requests may wait if the vendor refuses it for now. */
export const patienceOf = (request: Pick<ToolLoopRequest, 'role' | 'patience'>): Patience =>
  request.patience ?? (isForLater(request) ? 'minutes' : 'minute');

/** Call this for each answer. */
export function noteAnswer(provider: ProviderId): void {
  const account = accountOf(provider);
  const now = Date.now();
  account.answeredAt = [...account.answeredAt.filter((at) => now - at < MINUTE_MS), now];
}

/** Call this if the vendor refuses a request because there were too many. */
export function noteRateLimit(provider: ProviderId): void {
  const account = accountOf(provider);
  const now = Date.now();
  const sinceLastMs = now - account.refusedAt;
  // Requests that were on their way together are refused together.
  if (sinceLastMs < SPACING_MS) return;
  const answers = account.answeredAt.filter((at) => now - at < MINUTE_MS).length;
  if (answers >= ENOUGH_A_MINUTE) return;
  account.refusedAt = now;
  account.limitedUntil = now + (sinceLastMs < LIMITED_FOR_MS ? LIMITED_FOR_MS : SPACING_MS);
}

/** The turns of one run for later. */
interface LaterRun {
  /** Waits until the run may send its next request. */
  turn(): Promise<void>;
  /** Lets the next run begin. */
  end(): void;
}

export function createLaterRun(provider: ProviderId): LaterRun {
  const account = accountOf(provider);
  let isOver = false;
  const run: LaterRun = {
    async turn() {
      while (!isOver && Date.now() < account.limitedUntil) {
        account.current ??= run;
        if (account.current === run) {
          await wait(SPACING_MS);
          return;
        }
        await wait(CHECK_AGAIN_MS);
      }
    },
    end() {
      isOver = true;
      if (account.current === run) account.current = undefined;
    },
  };
  return run;
}
