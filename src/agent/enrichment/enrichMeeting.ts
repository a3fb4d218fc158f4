import { setImmediate as nextTurn, setTimeout as wait } from 'node:timers/promises';

import type { Readable } from '../../core/providers/inferenceRouting.ts';
import { completeWithFallback } from '../../core/providers/modelFallback.ts';
import { resolveProviderId } from '../../core/providers/providerSelection.ts';
import { resolveRunKey } from '../../core/providers/runKeys.ts';
import {
  canCreateEnrichmentLlm,
  createEnrichmentLlm,
  resolveEnrichmentModel,
} from '../../core/run/enrichmentLlm.ts';
import { DEFAULT_BUNDLE } from '../../data/config/builtInBundle.ts';
import type { EffectiveBundle } from '../../data/config/configStore.ts';
import { composeEnrichmentPrompts } from '../../data/config/enrichmentPrompts.ts';
import type { EnrichMeeting } from '../../data/memory/channels.ts';
import type { MemoryManager, UserMemory } from '../../data/memory/memoryManager.ts';
import { saveMeetingSeriesInstance, type SeriesFields } from '../../data/memory/seriesStore.ts';
import type { TranscriptSegment } from '../../data/memory/transcriptStore.ts';
import type { SecureKeyStore } from '../../data/secureStore/keyStore.ts';
import { type ToolLoopUsage, estimateCostUsd, sumOfUsage } from '../../models/pricing.ts';
import type { ProviderId } from '../../models/providerIds.ts';
import type { Env } from '../../shared/env.ts';
import { errorText } from '../../shared/errors.ts';
import type { MeetingId, UserId } from '../../shared/ids.ts';
import type { TelemetrySink } from '../../shared/telemetry.ts';
import { compareTexts } from '../../shared/text.ts';
import { dumpEnrichment } from './debugDump.ts';
import { nameTranscript } from './namedTranscript.ts';
import { runMeetingEnrichment } from './runEnrichment.ts';
import { shareRuns, type TranscriptReader } from './sharedRuns.ts';

interface EnrichmentServices {
  readonly keyStore?: Pick<SecureKeyStore, 'get'> | undefined;
  readonly providerSettings: Readable<ProviderId>;
  readonly manager: Pick<MemoryManager, 'forUser'>;
  /** What was said in a meeting but is still waiting for free disk space. */
  readonly unstoredLines?: (userId: UserId, meetingId: MeetingId) => readonly TranscriptSegment[];
  /** The active configuration. Without one, the built-in prompts are used. */
  readonly getBundle: () => EffectiveBundle | undefined;
  readonly telemetry: TelemetrySink;
  readonly env?: Env;
}

/**
 * The page waits for the answer, but not for a back end that can't be reached: the records are sent
 * later.
 */
const SYNC_WAIT_MS = 100;

/**
 * Writes up a finished meeting with the engineer's own key: it names the speakers, then asks the model
 * for the analysis and for what the project memory should keep. All settings are read again for each
 * meeting.
 */
export function createEnrichMeeting(services: EnrichmentServices): EnrichMeeting {
  const { keyStore, providerSettings, manager, getBundle, telemetry } = services;
  const { env = process.env, unstoredLines = () => [] } = services;

  const readTranscript: TranscriptReader = async (userId, meetingId) => {
    const { transcripts } = await manager.forUser(userId);
    const stored = await transcripts.getFinalSegments(meetingId);
    return [...stored, ...unstoredLines(userId, meetingId)].toSorted((one, other) =>
      compareTexts(one.timestamp, other.timestamp),
    );
  };

  return shareRuns(readTranscript, async (request, read) => {
    const [userId, meetingId, localUserName, series] = request;
    const startedAt = Date.now();
    const provider = resolveProviderId(env, providerSettings.get());
    const apiKey = resolveRunKey(provider, keyStore, env);
    if (!canCreateEnrichmentLlm(provider, apiKey)) {
      void telemetry.emit({
        kind: 'enrichment',
        ok: false,
        entriesAdded: 0,
        durationMs: Date.now() - startedAt,
        errorCode: 'NO_KEY',
      });
      return { ok: false, error: `no ${provider} key`, errorClass: 'NO_KEY', provider };
    }

    const memory = await manager.forUser(userId);
    await recordSeries(memory, meetingId, series);

    const segments = await read();
    // This may be hours of speech, so it lets other work run in between.
    await nextTurn();
    const { transcript, participants } = nameTranscript(segments, localUserName);
    await nextTurn();

    const bundle = getBundle();
    const model = resolveEnrichmentModel(env, provider, bundle?.models);
    let usage: ToolLoopUsage | undefined;
    const addUsage = (request: ToolLoopUsage): void => void (usage = sumOfUsage(usage, request));
    const result = await runMeetingEnrichment({
      userId,
      meetingId,
      transcript,
      ...(participants.length > 0 ? { participants } : {}),
      store: memory.store,
      llm: completeWithFallback((each) => createEnrichmentLlm(provider, apiKey, each, addUsage), {
        role: 'enrichment',
        model,
        provider,
        telemetry,
      }),
      prompts: composeEnrichmentPrompts(bundle ?? DEFAULT_BUNDLE),
      captureRaw: env['KELVO_ENRICH_DEBUG'] === '1',
      ...(localUserName ? { userName: localUserName } : {}),
    });

    await Promise.race([memory.sync.drainAll(), wait(SYNC_WAIT_MS, undefined, { ref: false })]);
    const { entriesAdded, diag } = result;
    const { error: _error, errorClass: _errorClass, ...figures } = diag;
    void telemetry.emit({
      kind: 'enrichment',
      ok: true,
      meetingId,
      entriesAdded,
      durationMs: Date.now() - startedAt,
      ...figures,
      ...(usage
        ? {
            inputTokens: usage.inputTokens,
            outputTokens: usage.outputTokens,
            estimatedCostUsd: estimateCostUsd(provider, model, usage),
          }
        : {}),
    });
    if (result.raw) await dumpEnrichment(memory.dir, meetingId, result);
    return { ok: true, entriesAdded, diag: { ...diag, provider } };
  });
}

/** Records which recurring meeting this was, so that the next one finds its predecessor. */
async function recordSeries(
  { store, userId }: UserMemory,
  meetingId: MeetingId,
  { title, seriesMasterId, startedAt }: SeriesFields,
): Promise<void> {
  if (!title || !seriesMasterId) return;
  const start = new Date(startedAt ?? Number.NaN);
  try {
    await saveMeetingSeriesInstance(store, userId, {
      meetingId,
      title,
      seriesMasterId,
      // Starts are compared as strings, so all of them are in UTC with milliseconds.
      startedAt: (Number.isNaN(start.getTime()) ? new Date() : start).toISOString(),
    });
  } catch (error) {
    console.error('[memory] saveMeetingSeriesInstance failed:', errorText(error));
  }
}
