/*
 * Writes a replayed meeting into the local database and has the enrichment run on it again. The
 * utterances become segments that take the place of the stored ones, and the transcript is then
 * read back from the store, so the enrichment works on what was stored. The replacement comes
 * before the model call and isn't undone afterwards, so a failed enrichment leaves the new
 * transcript in place and ends in an error.
 */
import type { AsrUtterance } from '../../agent/asr/types.ts';
import { nameTranscript } from '../../agent/enrichment/namedTranscript.ts';
import { runMeetingEnrichment } from '../../agent/enrichment/runEnrichment.ts';
import { createEnrichmentLlm } from '../../core/run/enrichmentLlm.ts';
import { DEFAULT_BUNDLE } from '../../data/config/builtInBundle.ts';
import { composeEnrichmentPrompts } from '../../data/config/enrichmentPrompts.ts';
import { getMeetingAnalysis } from '../../data/memory/analysisStore.ts';
import type { MemoryDb } from '../../data/memory/database.ts';
import { createLocalStore } from '../../data/memory/localStore.ts';
import {
  createTranscriptStore,
  replaceSegments,
  type TranscriptSegment,
} from '../../data/memory/transcriptStore.ts';
import { type ToolLoopUsage, estimateCostUsd, sumOfUsage } from '../../models/pricing.ts';
import { resolveRoleModel } from '../../models/roleModels.ts';
import type { MeetingId, UserId } from '../../shared/ids.ts';
import type { ReplayedDump } from './replayDump.ts';

interface IngestOptions {
  readonly db: MemoryDb;
  readonly userId: UserId;
  readonly meetingId: MeetingId;
  readonly apiKey: string;
}

/** Replaces the stored transcript with the replayed one, and has the meeting written up again. */
export async function ingestReplay(
  { utterances, selfName }: Pick<ReplayedDump, 'utterances' | 'selfName'>,
  { db, userId, meetingId, apiKey }: IngestOptions,
): Promise<void> {
  // The maximum, not the last element, so the order of the utterances doesn't matter: 5000, 9000,
  // 7000 gives 9000. An empty replay gives 0.
  const capturedUntil = utterances.reduce((latest, { tsMs }) => Math.max(latest, tsMs), 0);
  const transcripts = createTranscriptStore(db);
  // Converted before anything is replaced. A `tsMs` that is no valid date makes `toISOString`
  // throw here, while the old transcript is still stored.
  const segments = utterances.map(toSegment);
  // Has to be read before the replacement, and only serves the count in the message below.
  const before = await transcripts.getFinalSegments(meetingId);
  replaceSegments(db, meetingId, segments);
  console.log(`\nreplaced transcript: ${before.length} old segments → ${segments.length} new`);

  const stored = await transcripts.getFinalSegments(meetingId);
  const { transcript, participants } = nameTranscript(stored, selfName);
  const model = resolveRoleModel('enrichment', process.env, 'google');
  console.log(`re-enriching with google:${model}…`);
  let usage: ToolLoopUsage = { inputTokens: 0, outputTokens: 0 };
  // Called with the usage of a request, and adds it to the sum, so that the cost below covers more
  // than the last request.
  const addUsage = (request: ToolLoopUsage): void => void (usage = sumOfUsage(usage, request));
  // Readers date a meeting by its latest analysis, which must not move to the day of the repair.
  const store = createLocalStore(db, { now: () => capturedUntil });
  // An empty list of participants and a missing or empty name are left out of the call, not passed
  // as empty values.
  const { entriesAdded, diag } = await runMeetingEnrichment({
    userId,
    meetingId,
    transcript,
    ...(participants.length > 0 ? { participants } : {}),
    store,
    llm: createEnrichmentLlm('google', apiKey, model, addUsage),
    prompts: composeEnrichmentPrompts(DEFAULT_BUNDLE),
    ...(selfName ? { userName: selfName } : {}),
  });
  // Undefined if there is no estimate. The line below then shows no cost, which differs from a
  // cost of $0.0000.
  const costUsd = estimateCostUsd('google', model, usage);
  console.log(
    `enrichment: stage=${diag.stage} entriesAdded=${entriesAdded} decisions=${diag.decisions}${diag.error ? ` error=${diag.error.slice(0, 160)}` : ''}${costUsd === undefined ? '' : `  cost=$${costUsd.toFixed(4)}`}`,
  );

  // The checks are printed before the stage is examined, so a failed enrichment still shows the
  // state of the database.
  verify(db, meetingId, stored.length);
  const latest = getMeetingAnalysis(store, meetingId);
  console.log(
    latest
      ? `  latest analysis: createdAt=${latest.createdAt}\n    shortSummary: ${latest.analysis.shortSummary}`
      : '  latest analysis: NONE ⚠',
  );
  if (diag.stage !== 'ok') {
    throw new Error(
      `the transcript was replaced, but the meeting wasn't written up (${diag.error ?? diag.stage}): run this again`,
    );
  }
}

/** Returns a line as the live path stores it. */
export function toSegment({ text, speaker, isZarn, tsMs }: AsrUtterance): TranscriptSegment {
  // The `channel` key is absent, not undefined, for everybody else. A `tsMs` of 0 becomes
  // 1970-01-01T00:00:00.000Z.
  return {
    text,
    speaker,
    ...(isZarn ? { channel: 'right' } : {}),
    timestamp: new Date(tsMs).toISOString(),
    isFinal: true,
  };
}

/**
 * Only prints: a mismatch doesn't throw. The speakers are counted for this meeting, a missing name
 * as "(null)".
 */
function verify(db: MemoryDb, meetingId: MeetingId, segments: number): void {
  const speakers = db
    .prepare<[string], { speaker: string | null; lines: number }>(
      `SELECT speaker, count(*) AS lines FROM transcript_segments WHERE meeting_id = ?
       GROUP BY speaker ORDER BY lines DESC`,
    )
    .all(meetingId)
    .map(({ speaker, lines }) => `${speaker ?? '(null)'}=${lines}`);
  // Both counts cover all meetings, so a drift shown here may stem from another meeting than the
  // replayed one.
  const index = db
    .prepare<[], { indexed: number; stored: number }>(
      `SELECT (SELECT count(*) FROM seg_fts_docsize) AS indexed,
              (SELECT count(*) FROM transcript_segments) AS stored`,
    )
    .get();
  console.log(
    [
      `\n${'='.repeat(72)}`,
      'VERIFY',
      `  segments for meeting: ${segments}`,
      `  speakers: ${speakers.join('  ')}`,
      `  seg_fts_docsize=${index?.indexed} vs transcript_segments=${index?.stored} ${index?.indexed === index?.stored ? '✓' : '⚠ DRIFT'}`,
    ].join('\n'),
  );
}
