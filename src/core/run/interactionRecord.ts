import type { ProviderId } from '../../models/providerIds.ts';
import type { MeetingId } from '../../shared/ids.ts';
import { REGISTRY_TOOL_NAMES_BY_GROUP } from '../tools/registry.ts';
import type { FinishedCall } from './bindTools.ts';
import type { QuestionCategory } from './questionCategory.ts';
import { isUnproductiveResult } from './unproductiveResult.ts';

type GroundingStatus = 'grounded' | 'not_found' | 'timeout' | 'budget_capped';

/**
 * One answered question, with everything that the model received and returned. A development build
 * keeps these on its disk. The uplink sends only the outcome, never the content, and needs `ts` and
 * `surface` in every record.
 */
export interface InteractionRecord {
  /** Epoch milliseconds. */
  readonly ts: number;
  readonly surface: 'live_pump' | 'card_detail' | 'card_thread' | 'mobile_voice';
  /** The same as in the run's telemetry. */
  readonly runId: string;
  readonly questionText: string;
  /** Empty if nothing was delivered. */
  readonly answerText: string;
  readonly groundingStatus: GroundingStatus;
  /** From the start of the run to this record. */
  readonly latencyMs: number;
  /** Every call that ran, with the tool's own result, in the order in which they finished. */
  readonly toolTrace: readonly FinishedCall[];
  readonly ok: boolean;
  readonly meetingId?: MeetingId | undefined;
  /** The engineer's reaction to the answer. */
  readonly userFollowUp?: string | undefined;
  /** As sent. */
  readonly systemPrompt?: string | undefined;
  readonly userPrompt?: string | undefined;
  readonly questionCategory?: QuestionCategory | undefined;
  readonly errorCode?: string | undefined;
  readonly model?: string | undefined;
  readonly provider?: ProviderId | undefined;
  readonly corpusManifest?: CorpusManifest | undefined;
  /** Full names. */
  readonly toolsOffered?: readonly string[] | undefined;
  /** Identifies the phone's question that was answered. */
  readonly dispatchClientId?: string | undefined;
  readonly conversationId?: string | undefined;
}

/** What the prompt was built from. */
export interface CorpusManifest {
  /** Which of the parts prepared in advance it included. */
  readonly warm: Readonly<Record<string, boolean>>;
  /** `hashString` of the list of repositories. */
  readonly repoManifestHash?: string | undefined;
  /** ISO 8601. */
  readonly calendarSnapshotAt?: string | undefined;
}

type Time = { readonly ts?: number | undefined; readonly now?: (() => number) | undefined };

/** Returns the record without empty optional fields. */
export function buildInteractionRecord({
  ts,
  now = Date.now,
  surface,
  runId,
  questionText,
  answerText,
  groundingStatus,
  latencyMs,
  toolTrace,
  ok,
  ...optional
}: Omit<InteractionRecord, 'ts'> & Time): InteractionRecord {
  return {
    ts: ts ?? now(),
    surface,
    runId,
    questionText,
    answerText,
    groundingStatus,
    latencyMs,
    toolTrace,
    ok,
    ...Object.fromEntries(
      Object.entries(optional).filter(
        ([, value]) => value !== undefined && value !== '' && !(Array.isArray(value) && !value[0]),
      ),
    ),
  };
}

/** Returns what an answer is based on. A run that was cut short says so, whatever it found. */
export function deriveGroundingStatus(run: {
  readonly timedOut?: boolean | undefined;
  readonly budgetCapped?: boolean | undefined;
  readonly groundingHits?: number | undefined;
}): GroundingStatus {
  if (run.timedOut) return 'timeout';
  if (run.budgetCapped) return 'budget_capped';
  return (run.groundingHits ?? 0) > 0 ? 'grounded' : 'not_found';
}

const GROUNDING_TOOLS: ReadonlySet<string> = new Set(
  (['repo', 'meetings', 'connector'] as const).flatMap(
    (group) => REGISTRY_TOOL_NAMES_BY_GROUP[group],
  ),
);

/** Returns how many lookups found something that can support an answer. */
export function countGroundingHits(toolTrace: readonly FinishedCall[]): number {
  return toolTrace.filter(
    ({ tool, ok, result }) => ok && GROUNDING_TOOLS.has(tool) && !isUnproductiveResult(result),
  ).length;
}
