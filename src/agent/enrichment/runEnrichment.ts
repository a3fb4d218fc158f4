import { createHash } from 'node:crypto';

import type { LlmComplete } from '../../core/providers/contracts.ts';
import type { EnrichmentPrompts } from '../../data/config/enrichmentPrompts.ts';
import { roleTunable } from '../../data/config/tunables.ts';
import {
  getMeetingAnalysis,
  noteLearnt,
  saveMeetingAnalysis,
  unlearntFrom,
} from '../../data/memory/analysisStore.ts';
import type { LocalStore } from '../../data/memory/localStore.ts';
import type { MeetingAnalysis } from '../../data/memory/meetingAnalysis.ts';
import {
  addNewFacts,
  formatProjectMemoryForPrompt,
  readProjectMemory,
} from '../../data/memory/projectMemory.ts';
import type { ProviderId } from '../../models/providerIds.ts';
import { errorText } from '../../shared/errors.ts';
import type { MeetingId, UserId } from '../../shared/ids.ts';
import {
  classifyLlmError,
  type FailureClass,
  failureClassOf,
  type LlmErrorCode,
} from '../../shared/llmErrors.ts';
import {
  countRawEntries,
  type EnrichmentEntry,
  parseAnalysis,
  parseEnrichmentEntries,
} from './parseReplies.ts';
import { ENRICHMENT_ENTRIES_JSON_SCHEMA, MEETING_ANALYSIS_JSON_SCHEMA } from './schemas.ts';

const ANALYSIS_MAX_TOKENS = 4500;
const ENTRIES_MAX_TOKENS = 2000;
const TEMPERATURE = 0.1;

export interface EnrichmentOptions {
  readonly userId: UserId;
  readonly meetingId: MeetingId;
  /** One line per utterance, with names. */
  readonly transcript: string;
  readonly participants?: readonly string[] | undefined;
  readonly store: LocalStore;
  readonly llm: LlmComplete;
  readonly prompts: EnrichmentPrompts;
  /** Whether to return the model's two replies as well. */
  readonly captureRaw?: boolean;
  /** The engineer's name. */
  readonly userName?: string | undefined;
}

/** How far a run got, without any words from the meeting. */
export interface EnrichmentDiag {
  /** The last stage that was started. */
  readonly stage: 'empty_transcript' | 'analysis' | 'enrichment' | 'write' | 'ok';
  readonly transcriptChars: number;
  readonly analysisChars: number;
  readonly decisions: number;
  readonly rawEntries: number;
  /** How many of them were new to the memory. Set once all of them are stored. */
  readonly keptEntries: number;
  readonly error?: string;
  readonly errorCode?: LlmErrorCode | 'WRITE';
  /** Why the model didn't answer. */
  readonly errorClass?: FailureClass;
  /** Whose model that was. */
  readonly provider?: ProviderId;
}

export interface EnrichmentResult {
  readonly analysis: MeetingAnalysis | null;
  readonly entriesAdded: number;
  readonly diag: EnrichmentDiag;
  readonly raw?: { readonly analysis: string; readonly enrichment: string };
}

/**
 * Gets the analysis from a meeting's transcript, and then what the project memory should keep of it. If
 * the model or a write fails, the result says so and includes what was done before. The next run then
 * continues with the second step, unless the transcript has changed.
 */
export async function runMeetingEnrichment(options: EnrichmentOptions): Promise<EnrichmentResult> {
  const { userId, meetingId, transcript, participants, store, llm, prompts, userName } = options;
  const raw = { analysis: '', enrichment: '' };
  let analysis: MeetingAnalysis | null = null;
  let diag: EnrichmentDiag = {
    stage: 'empty_transcript',
    transcriptChars: transcript.length,
    analysisChars: 0,
    decisions: 0,
    rawEntries: 0,
    keptEntries: 0,
  };
  const end = (): EnrichmentResult => ({
    analysis,
    entriesAdded: diag.keptEntries,
    diag,
    ...(options.captureRaw ? { raw } : {}),
  });
  const fail = (failure: unknown, fallback: string, errorCode?: 'WRITE'): EnrichmentResult => {
    const error = errorText(failure) || fallback;
    diag = errorCode
      ? { ...diag, error, errorCode }
      : {
          ...diag,
          error,
          errorCode: classifyLlmError(failure),
          errorClass: failureClassOf(failure),
        };
    return end();
  };
  if (transcript.trim() === '') return end();

  // Both passes see the memory as it was before this meeting.
  const projectMemory = formatProjectMemoryForPrompt(await readProjectMemory(store.db));

  diag = { ...diag, stage: 'analysis' };
  const madeFrom = createHash('sha256').update(transcript).digest('hex');
  if (unlearntFrom(store, meetingId) === madeFrom) {
    analysis = getMeetingAnalysis(store, meetingId)?.analysis ?? null;
  }
  let isSaved = analysis !== null;
  if (!analysis) {
    try {
      raw.analysis = await llm({
        ...prompts.analysis({
          transcript,
          participants,
          projectMemory,
          ...(userName === undefined ? {} : { userName }),
        }),
        maxTokens: roleTunable('enrichment', 'maxTokens') ?? ANALYSIS_MAX_TOKENS,
        temperature: TEMPERATURE,
        jsonSchema: MEETING_ANALYSIS_JSON_SCHEMA,
      });
      analysis = parseAnalysis(raw.analysis);
    } catch (failure) {
      return fail(failure, 'analysis call failed');
    }
    // The entries for the project memory are worth the second call, even if this fails.
    isSaved = await saveMeetingAnalysis(store, userId, meetingId, analysis, madeFrom).then(
      () => true,
      () => false,
    );
  }
  const { summary, decisions } = analysis;
  diag = { ...diag, analysisChars: summary.length, decisions: decisions.length };

  diag = { ...diag, stage: 'enrichment' };
  let entries: EnrichmentEntry[];
  try {
    raw.enrichment = await llm({
      ...prompts.enrichment({ analysis, projectMemory }),
      maxTokens: roleTunable('enrichmentEntries', 'maxTokens') ?? ENTRIES_MAX_TOKENS,
      temperature: TEMPERATURE,
      jsonSchema: ENRICHMENT_ENTRIES_JSON_SCHEMA,
    });
    entries = parseEnrichmentEntries(raw.enrichment);
  } catch (failure) {
    return fail(failure, 'enrichment call failed');
  }

  diag = { ...diag, rawEntries: countRawEntries(raw.enrichment), stage: 'write' };
  let keptEntries: number;
  try {
    const facts = entries.map((entry) => ({ ...entry, sourceMeetingId: meetingId }));
    keptEntries = await addNewFacts(store, userId, facts);
    // Otherwise a meeting would count as written up although nothing of it was stored.
    if (!isSaved) await saveMeetingAnalysis(store, userId, meetingId, analysis);
    noteLearnt(store, meetingId);
  } catch (failure) {
    return fail(failure, 'write failed', 'WRITE');
  }
  diag = { ...diag, stage: 'ok', keptEntries };
  return end();
}
