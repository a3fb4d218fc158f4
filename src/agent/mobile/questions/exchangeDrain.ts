import type { SignedInAccount } from '../../../data/account/signedInAccount.ts';
import type { MemoryManager } from '../../../data/memory/memoryManager.ts';
import { errorText } from '../../../shared/errors.ts';
import type { UserId } from '../../../shared/ids.ts';
import type { TelemetrySink } from '../../../shared/telemetry.ts';
import { phoneUser } from '../phoneUser.ts';
import { ACK_ROUTE, PENDING_ROUTE, readDispatchItems, readExchange } from '../relay/protocol.ts';
import type { RelayClient } from '../relay/relayClient.ts';
import { keepExchange } from './qaCards.ts';

export interface DispatchDrainDeps {
  readonly account: Pick<SignedInAccount, 'current' | 'getToken'>;
  readonly relay: RelayClient;
  readonly manager: Pick<MemoryManager, 'forUser'>;
  readonly telemetry?: TelemetrySink | undefined;
  /** Epoch milliseconds. */
  readonly now?: () => number;
}

export interface DispatchDrainOutcome {
  /** The pending list was read, and everything that was stored is acknowledged. */
  readonly ok: boolean;
  /** Items of every kind. */
  readonly fetched: number;
  readonly saved: number;
  readonly skippedExisting: number;
  readonly acked: number;
  /** Items that aren't exchanges, including questions. */
  readonly unknownKinds: number;
  /**
   * "IN_FLIGHT", "NO_TOKEN", "NO_USER", "NETWORK", "DRAIN_FAILED", or "HTTP_" followed by the status.
   * The last ones start with "ACK_" if only the acknowledgement failed.
   */
  readonly errorCode?: string;
}

interface DispatchDrain {
  /**
   * Adds to the history the exchanges that the phone settled without the program. Those that aren't
   * stored stay at the relay. Never rejects. Does nothing while another drain is running.
   */
  drainOnce(): Promise<DispatchDrainOutcome>;
}

export function createDispatchDrain(deps: DispatchDrainDeps): DispatchDrain {
  const { account, relay, manager, telemetry, now = Date.now } = deps;
  let isDraining = false;

  async function keepPending(userId: UserId): Promise<DispatchDrainOutcome> {
    const reply = await relay.get(userId, PENDING_ROUTE);
    if (!reply.ok) return failedDrain(reply.errorCode);
    const items = readDispatchItems(reply.json);
    const user = await manager.forUser(userId);
    const exchanges = items.filter(({ kind }) => kind === 'qa-exchange');
    let [saved, skippedExisting] = [0, 0];
    const ids: string[] = [];
    for (const { id, payload } of exchanges) {
      const exchange = readExchange(payload);
      if (!exchange) continue;
      try {
        if (keepExchange(user, exchange)) saved += 1;
        else skippedExisting += 1;
        if (id) ids.push(id);
      } catch (error) {
        console.warn('[KELVO Desktop] A phone answer could not be saved:', errorText(error));
      }
    }
    const kept = {
      fetched: items.length,
      saved,
      skippedExisting,
      unknownKinds: items.length - exchanges.length,
    };
    if (ids.length === 0) return { ok: true, ...kept, acked: 0 };
    const ack = await relay.post(userId, ACK_ROUTE, { ids });
    return ack.ok
      ? { ok: true, ...kept, acked: ids.length }
      : { ok: false, ...kept, acked: 0, errorCode: `ACK_${ack.errorCode}` };
  }

  async function drain(): Promise<DispatchDrainOutcome> {
    const startedAt = now();
    const user = phoneUser(account);
    if (user.userId === undefined) return failedDrain(user.errorCode);
    const outcome = await keepPending(user.userId).catch(() => failedDrain('DRAIN_FAILED'));
    const durationMs = now() - startedAt;
    await telemetry?.emit({ kind: 'mobile_dispatch_drain', ...outcome, durationMs });
    return outcome;
  }

  return {
    async drainOnce() {
      if (isDraining) return failedDrain('IN_FLIGHT');
      isDraining = true;
      try {
        return await drain();
      } finally {
        isDraining = false;
      }
    },
  };
}

function failedDrain(errorCode: string): DispatchDrainOutcome {
  const none = { fetched: 0, saved: 0, skippedExisting: 0, acked: 0, unknownKinds: 0 };
  return { ok: false, ...none, errorCode };
}
