import { getMeetingAnalysis, type StoredMeetingAnalysis } from '../../data/memory/analysisStore.ts';
import type { LocalStore } from '../../data/memory/localStore.ts';
import { lastCorrectedAt } from '../../data/memory/projectMemory.ts';
import { getPriorSeriesInstance } from '../../data/memory/seriesStore.ts';
import type { PriorInstanceContext } from '../../data/prompts/briefingPrompt.ts';
import type { MeetingId } from '../../shared/ids.ts';
import { recordsOf, textField } from '../../shared/input.ts';
import { toLocalISO } from '../../shared/localTime.ts';
import type { BriefingEvent } from './briefingEvents.ts';

type InSeries = Pick<BriefingEvent, 'seriesMasterId' | 'scheduledAt'>;

/** The last recorded meeting of an event's series. */
export interface PriorInstance {
  readonly meetingId: MeetingId;
  readonly title: string;
  readonly startedAt: string;
  /** Undefined until it has been written up. */
  readonly written?: StoredMeetingAnalysis | undefined;
  readonly correctedAt?: string | undefined;
}

/** Finds the last recorded meeting of an event's series. */
export interface PriorInstanceProvider {
  /** Resolves to null without a series, and before its second meeting. */
  forEvent(event: InSeries): Promise<PriorInstanceContext | null>;
}

export const nullPriorInstanceProvider: PriorInstanceProvider = { forEvent: async () => null };

/** Reads one user's memory again for each event. */
export function localPriorInstanceProvider(store: LocalStore): PriorInstanceProvider {
  return {
    async forEvent(event) {
      const prior = findPriorInstance(store, event);
      return prior && priorInstanceContext(prior);
    },
  };
}

/** Returns undefined without a series, and before its second meeting. */
export function findPriorInstance(
  store: LocalStore,
  { seriesMasterId, scheduledAt }: InSeries,
): PriorInstance | null {
  if (!seriesMasterId || !scheduledAt) return null;
  // Recorded starts are in UTC with milliseconds, and are compared as strings.
  const before = new Date(scheduledAt).toISOString();
  const instance = getPriorSeriesInstance(store, seriesMasterId, before);
  if (!instance) return null;
  const { meetingId } = instance;
  return {
    ...instance,
    written: getMeetingAnalysis(store, meetingId) ?? undefined,
    correctedAt: lastCorrectedAt(store, meetingId),
  };
}

/** Returns what a briefing says about that meeting. */
export function priorInstanceContext(prior: PriorInstance): PriorInstanceContext {
  const { title, startedAt, written, correctedAt } = prior;
  const { analysis, createdAt } = written ?? {};
  return {
    title,
    startedAt: toLocalISO(new Date(startedAt)),
    summary: textField(analysis, 'summary') ?? null,
    keyTopics: listOf(analysis?.topics, (topic) => textField(topic, 'name')),
    decisions: listOf(analysis?.decisions, (decision) => textField(decision, 'decision')),
    actionItems: listOf(analysis?.actions, (item) => {
      const [action, owner] = [textField(item, 'action'), textField(item, 'owner')];
      return action && owner ? `${action} (${owner})` : action;
    }),
    analysedAt: createdAt,
    correctedAt,
  };
}

/**
 * Returns the strings in the items, or null if there are none. Any field of a stored item may be
 * missing.
 */
function listOf(
  items: unknown,
  read: (item: unknown) => string | undefined,
): readonly string[] | null {
  const texts = recordsOf(items).flatMap((item) => read(item) || []);
  return texts.length > 0 ? texts : null;
}
