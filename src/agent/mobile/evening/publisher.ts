import type { SignedInAccount } from '../../../data/account/signedInAccount.ts';
import type { MemoryManager, UserMemory } from '../../../data/memory/memoryManager.ts';
import type { UserId } from '../../../shared/ids.ts';
import type { TelemetrySink } from '../../../shared/telemetry.ts';
import type { RelayClient, RelayReply } from '../relay/relayClient.ts';
import {
  type AssembledBundle,
  assembleMobileBundle,
  type MobileBundleProviders,
} from './assembleBundle.ts';

const BUNDLES_ROUTE = '/api/mobile/bundles';
const MAX_ATTEMPTS = 2;

export interface MobilePublishResult {
  /** Whether the relay has the bundle. */
  readonly ok: boolean;
  readonly briefDate: string;
  /** What the bundle lacks, by the names that `assembleMobileBundle` uses. */
  readonly missing: readonly string[];
  /** The relay's status, if it answered with a failure. */
  readonly status?: number;
  /**
   * "NO_USER", "NO_TOKEN", "ASSEMBLY_FAILED", "CALENDAR_READ_FAILED", "NETWORK", or "HTTP_" followed by
   * the status.
   */
  readonly errorCode?: string;
}

interface EveningResult extends MobilePublishResult {
  /** Whether another attempt would add nothing for the phone. */
  readonly isDone: boolean;
}

export interface MobileBundlePublisher {
  /** Prepares the bundle of a day and posts it. Prepares nothing unless this user is signed in. */
  publishFor(userId: UserId, briefDate: string): Promise<MobilePublishResult>;
  /**
   * Publishes a bundle like `publishFor`, for a caller that retries until it is done. A bundle that was
   * prepared but didn't reach the relay is posted again, because preparing costs money. If the calendar
   * can't be read, the phone gets one bundle that says so; after that, only a bundle with a calendar is
   * sent. Failed briefings are tried once more.
   */
  publishEvening(userId: UserId, briefDate: string): Promise<EveningResult>;
}

export interface PublisherDeps {
  readonly account: Pick<SignedInAccount, 'tokenFor'>;
  readonly manager: Pick<MemoryManager, 'forUser'>;
  readonly relay: Pick<RelayClient, 'post'>;
  readonly telemetry: TelemetrySink;
  readonly providersFor: (
    memory: UserMemory,
    day: { readonly briefDate: string; readonly now: Date },
  ) => MobileBundleProviders;
  readonly now?: (() => Date) | undefined;
}

function hasCalendar({ missing }: Pick<MobilePublishResult, 'missing'>): boolean {
  return !missing.includes('calendar');
}

export function createMobileBundlePublisher(deps: PublisherDeps): MobileBundlePublisher {
  const { account, manager, relay, telemetry, providersFor, now = () => new Date() } = deps;
  /** The last evening's bundle, until the relay has it. */
  let unsent: { readonly day: string; readonly assembled: AssembledBundle } | undefined;
  let sentWithoutCalendar: string | undefined;
  let sentWithoutBriefing: string | undefined;

  async function prepare(userId: UserId, briefDate: string): Promise<AssembledBundle> {
    const memory = await manager.forUser(userId);
    const startedAt = now();
    const providers = providersFor(memory, { briefDate, now: startedAt });
    return await assembleMobileBundle({ providers, briefDate, now: startedAt });
  }

  async function post(
    userId: UserId,
    { bundle, missing }: AssembledBundle,
  ): Promise<MobilePublishResult> {
    const { kind, briefDate } = bundle;
    const body = { kind, briefDate, assemblyUserId: userId, payload: bundle };
    let reply: RelayReply | undefined;
    for (let attempt = 0; attempt < MAX_ATTEMPTS && !reply?.ok; attempt += 1) {
      reply = await relay.post(userId, BUNDLES_ROUTE, body);
    }
    if (!reply || reply.ok) return { ok: true, briefDate, missing };
    const { status, errorCode } = reply;
    return { ok: false, briefDate, missing, errorCode, ...(status > 0 && { status }) };
  }

  async function publish(
    userId: UserId,
    briefDate: string,
    assemble: () => Promise<AssembledBundle>,
    isWorthPosting: (assembled: AssembledBundle) => boolean = () => true,
  ): Promise<MobilePublishResult> {
    const failed = (errorCode: string) => ({ ok: false, briefDate, missing: [], errorCode });
    if (!(await account.tokenFor(userId))) return failed('NO_TOKEN');
    const startedAt = Date.now();
    let bundle: AssembledBundle['bundle'] | undefined;
    let result: MobilePublishResult;
    try {
      const assembled = await assemble();
      if (!isWorthPosting(assembled)) return failed('CALENDAR_READ_FAILED');
      ({ bundle } = assembled);
      result = await post(userId, assembled);
    } catch {
      result = failed('ASSEMBLY_FAILED');
    }
    await telemetry.emit({
      kind: 'mobile_bundle_publish',
      sizeBytes: bundle ? Buffer.byteLength(JSON.stringify(bundle)) : 0,
      sections: bundle?.brief.sections.length ?? 0,
      meetingPreps: bundle?.meetingPreps.length ?? 0,
      jiraTickets: bundle && (bundle.meetingPreps[0]?.jiraTickets.length ?? 0),
      durationMs: Date.now() - startedAt,
      ok: result.ok,
      errorCode: result.errorCode,
    });
    return result;
  }

  return {
    publishFor: (userId, briefDate) => publish(userId, briefDate, () => prepare(userId, briefDate)),

    async publishEvening(userId, briefDate) {
      const day = `${briefDate} ${userId}`;
      let lacksBriefing = false;
      const assemble = async (): Promise<AssembledBundle> => {
        const assembled = unsent?.day === day ? unsent.assembled : await prepare(userId, briefDate);
        unsent = hasCalendar(assembled) ? { day, assembled } : undefined;
        lacksBriefing = assembled.hasFailedBriefing;
        return assembled;
      };
      const result = await publish(
        userId,
        briefDate,
        assemble,
        (assembled) => hasCalendar(assembled) || sentWithoutCalendar !== day,
      );
      if (!result.ok) return { ...result, isDone: false };
      unsent = undefined;
      if (!hasCalendar(result)) {
        sentWithoutCalendar = day;
        return { ...result, isDone: false };
      }
      const isDone = !lacksBriefing || sentWithoutBriefing === day;
      sentWithoutBriefing = day;
      return { ...result, isDone };
    },
  };
}
