/*
 * Asks a language model which moments of a recorded meeting deserved a card, and turns its reply
 * into an annotation. resolveOracle picks the provider and model from the environment; its
 * `complete` and `model` are what annotateCorpus takes. That function renders the transcript,
 * sends it with the fixed instructions and schema, and has parseOracleResponse read the reply.
 * Reading is lenient with single fields but strict with the whole, so an unusable reply ends in an
 * error and not in an empty annotation.
 */
import { closedObject } from '../../agent/asr/closedObject.ts';
import { createAnthropicComplete } from '../../core/providers/anthropic/complete.ts';
import type { CompletionCall, LlmComplete } from '../../core/providers/contracts.ts';
import { createGoogleComplete } from '../../core/providers/google/complete.ts';
import type { CorpusMeta, CorpusTranscriptEntry } from '../../data/recording/corpusBundle.ts';
import { type Env, envText } from '../../shared/env.ts';
import { asRecord, isRecord, parseJson, recordsOf, textField } from '../../shared/input.ts';
import type { OracleAnnotation, SurfaceableMoment } from '../recordings/oracleAnnotation.ts';
import { anthropicKey, googleKey } from '../toolkit/toolKeys.ts';

/**
 * Leaves the description key out altogether if there is none, so that no undefined value stands in
 * the schema.
 */
const field = (type: string, description?: string) => ({
  type,
  ...(description ? { description } : {}),
});

/**
 * The property names have to match those that parseOracleResponse reads. After a rename on one
 * side only, a moment would be dropped for want of a description, or its field would silently take
 * the default.
 */
export const ORACLE_SCHEMA: NonNullable<CompletionCall['jsonSchema']> = {
  name: 'surfaceable_moments',
  schema: closedObject({
    moments: {
      type: 'array',
      items: closedObject({
        onsetTsMs: field('integer', 'ms from meeting start when this first becomes surfaceable'),
        endTsMs: field('integer', 'ms from meeting start when it stops being live/relevant'),
        description: field('string', 'what the surfaceable moment is'),
        whyActionable: field('string', 'why an engineer would act on it'),
        importance: { type: 'string', enum: ['high', 'medium', 'low'] },
        affectsUser: field('boolean', 'does it directly affect the local engineer (self)'),
      }),
    },
  }),
};

/**
 * The meaning of the channels has to agree with renderTranscriptForOracle, which prints channel 1
 * as SELF and the others as OTHER.
 */
export const ORACLE_SYSTEM_PROMPT = [
  'You are an expert meeting analyst who annotates a recorded engineering meeting to build a gold-standard evaluation set.',
  'You are given a time-stamped transcript (tsMs = milliseconds from meeting start, channel 1 = the local engineer / self, channel 0 = others).',
  'Find the points at which a private AI copilot should have surfaced a useful context card to the local engineer: a relevant fact, a comparison, an investigation prompt, a risk, or an action that affects them.',
  'For each moment give when it first becomes surfaceable, when it stops being live, a short description, why it is actionable, an importance band, and whether it directly affects the local engineer.',
  'The time from the onset to the end is the span in which a card would still help.',
  'Be selective: only genuinely surfaceable moments, not every topic.',
  'Most meetings have a handful, not dozens.',
  'Output STRICTLY the JSON object matching the provided schema.',
].join(' ');

export function renderTranscriptForOracle(entries: readonly CorpusTranscriptEntry[]): string {
  return entries
    .map(({ tsMs, channel, speaker, text }) => {
      // Compared with null because speaker 0 is a real number here and gives `OTHER#0`. An entry
      // at 1200 ms on channel 0 from speaker 2 becomes `[1200ms] OTHER#2: ...`.
      const other = speaker === null ? 'OTHER' : `OTHER#${speaker}`;
      return `[${tsMs}ms] ${channel === 1 ? 'SELF' : other}: ${text}`;
    })
    .join('\n');
}

/**
 * Returns the moments in a reply. Undefined if it can't be read, which is not the same as an empty
 * list.
 */
export function parseOracleResponse(
  reply: string,
  idPrefix = 'm',
): SurfaceableMoment[] | undefined {
  // If the whole reply isn't JSON, the second try takes the part from the first opening brace to
  // the last closing one, across line breaks. That gets `{"moments":[]}` out of a reply with a
  // sentence before and after it.
  const value = parseJson(reply) ?? parseJson(/^[^{]*(\{.*\})/s.exec(reply)?.[1] ?? '');
  const listed = asRecord(value)['moments'];
  if (!Array.isArray(listed)) return undefined;
  const moments = listed.flatMap((entry: unknown, index): SurfaceableMoment[] => {
    // A moment is nothing without its description, so such an entry is dropped. The ids count
    // positions in the reply: if the second of three entries is dropped, `m1` and `m3` remain.
    const description = textField(entry, 'description')?.trim();
    if (!isRecord(entry) || !description) return [];
    // Kept undefined for now because the end falls back on it: an onset of 5000 without a readable
    // end gives 5000 for both, and with neither readable both are 0.
    const onset = readMs(entry['onsetTsMs']);
    const { importance } = entry;
    return [
      {
        id: `${idPrefix}${index + 1}`,
        onsetTsMs: onset ?? 0,
        endTsMs: readMs(entry['endTsMs']) ?? onset ?? 0,
        description,
        whyActionable: textField(entry, 'whyActionable')?.trim() ?? '',
        importance: importance === 'high' || importance === 'low' ? importance : 'medium',
        affectsUser: entry['affectsUser'] === true,
      },
    ];
  });
  // Entries that were all unusable mean a reply in the wrong form, so the result is undefined. A
  // list that was empty from the start is a valid answer and stays an empty list.
  return moments.length === 0 && recordsOf(listed).length > 0 ? undefined : moments;
}

function readMs(value: unknown): number | undefined {
  // Accepts numbers written as strings, so "1500.6" gives 1501. The check of the type comes first
  // because Number(null) is 0 and would pass for the start of the meeting.
  const ms = typeof value === 'number' || typeof value === 'string' ? Number(value) : Number.NaN;
  return Number.isFinite(ms) ? Math.round(ms) : undefined;
}

/**
 * Asks a strong model once for a meeting's moments. Throws if the transcript is empty or the reply
 * can't be read.
 */
export async function annotateCorpus(
  { meetingId, meetingType, paceBucket, durationMs }: CorpusMeta,
  entries: readonly CorpusTranscriptEntry[],
  complete: LlmComplete,
  model: string,
  now: () => number = Date.now,
): Promise<OracleAnnotation> {
  // Stops before the model call, as there would be nothing to annotate. Entries with only white
  // space count as empty.
  if (!entries.some(({ text }) => text.trim() !== '')) {
    throw new Error(
      'the transcript is empty: restore one from the engineer’s memory with backfillTranscript',
    );
  }
  // The low temperature keeps repeated runs closer together. A reply cut off at the token limit
  // lacks its closing brackets, can't be parsed and leads to the error below.
  const reply = await complete({
    system: ORACLE_SYSTEM_PROMPT,
    prompt: [
      `Meeting type: ${meetingType}. Pace: ${paceBucket}. Duration: ${durationMs}ms.`,
      '',
      'Transcript:',
      renderTranscriptForOracle(entries),
    ].join('\n'),
    maxTokens: 4000,
    temperature: 0.1,
    jsonSchema: ORACLE_SCHEMA,
  });
  const moments = parseOracleResponse(reply);
  if (!moments) throw new Error('the reply could not be read, so the earlier moments are kept');
  return {
    meetingId,
    oracleModel: model,
    generatedAtIso: new Date(now()).toISOString(),
    moments,
  };
}

/** Returns the strongest model for which there is a key. Throws if there is no key. */
export function resolveOracle(env: Env = process.env): {
  complete: LlmComplete;
  model: string;
  provider: 'anthropic' | 'google';
} {
  // The choice depends only on which key is set and is made before any call, so a failing
  // Anthropic call doesn't lead to Google. The name is returned along with the function made for
  // it, so that the annotation can record the model that really answered.
  const forAnthropic = anthropicKey(env);
  if (forAnthropic) {
    const model = envText(env, 'BAKEOFF_ORACLE_ANTHROPIC_MODEL') ?? 'claude-opus-4-8';
    const complete = createAnthropicComplete(forAnthropic, model);
    return { complete, model, provider: 'anthropic' };
  }
  const forGoogle = googleKey(env);
  if (forGoogle) {
    const model = envText(env, 'BAKEOFF_ORACLE_GOOGLE_MODEL') ?? 'gemini-3.1-pro-preview';
    return { complete: createGoogleComplete(forGoogle, model), model, provider: 'google' };
  }
  throw new Error('No oracle key: set CLAUDE_API_KEY (preferred) or GOOGLE_API_KEY');
}
