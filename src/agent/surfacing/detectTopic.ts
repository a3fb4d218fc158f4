import type { CompletionCall, LlmComplete } from '../../core/providers/contracts.ts';
import { roleTunable } from '../../data/config/tunables.ts';
import { CARD_TYPES } from '../../data/memory/card.ts';
import {
  buildDetectSystemPrompt,
  buildDetectUserPrompt,
  type DetectInput,
} from '../../data/prompts/detectPrompt.ts';
import { asRecord, parseJson } from '../../shared/input.ts';
import { closedObject } from '../asr/closedObject.ts';
import {
  type DetectMateriality,
  MATERIALITY_LEVELS,
  readSurfacingTopic,
  type SurfacingTopic,
} from './surfacingTopic.ts';

/** Whether a window of the transcript contains a topic that deserves a card. */
export type DetectResult =
  | (SurfacingTopic & { readonly detected: true; readonly materiality: DetectMateriality })
  /** A topic here was considered and rejected. */
  | { readonly detected: false; readonly topic?: string };

const text = (description: string) => ({ type: 'string', description });

/**
 * Strict output has no optional fields, so a negative answer fills them with the values described here.
 */
export const DETECT_RESULT_JSON_SCHEMA: NonNullable<CompletionCall['jsonSchema']> = {
  name: 'surfacing_detect_result',
  schema: closedObject(
    {
      detected: {
        type: 'boolean',
        description: 'true when the window holds one concrete, surfaceable topic.',
      },
      materiality: {
        type: 'string',
        enum: MATERIALITY_LEVELS,
        description:
          'How much grounding would MATERIALLY help the engineer act or decide RIGHT NOW, judged for the engineer personally from who said what. high = a live decision, disagreement or tradeoff involving the engineer, a specific ticket, design or system under active discussion, or a sharp question to raise. medium = a real topic worth context for them, but lower stakes or not urgent. low = concrete, but nothing for the engineer to decide or ground, including another attendee\'s routine status update that does not touch the engineer\'s work. "low" when detected is false.',
      },
      topic: text('Short noun phrase naming the topic. Empty string when detected is false.'),
      type: {
        type: 'string',
        enum: CARD_TYPES,
        description:
          'context = grounding or background; comparison = two options weighed; investigation = a thing to check. "context" when detected is false.',
      },
      triggerPhrase: text(
        'The exact transcript phrase that triggered detection. Empty string when detected is false.',
      ),
      affectsUser: {
        type: 'boolean',
        description:
          "true ONLY when the topic directly involves the engineer: their ticket, system or area, a decision they are part of, or a question they could answer or should raise. Someone else's status update with no impact on the engineer's work is false. false when detected is false.",
      },
      directedQuestion: text(
        'The question another participant just directed AT the engineer, by name or clearly to them, verbatim. Only questions FROM other speakers TO the engineer. Empty string when nobody asked the engineer anything directly in this window.',
      ),
    },
    [
      'detected',
      'topic',
      'type',
      'triggerPhrase',
      'materiality',
      'affectsUser',
      'directedQuestion',
    ],
  ),
};

/**
 * Enough for a long question, which the answer quotes twice. An answer that is cut off would read as
 * "nothing".
 */
const DEFAULT_MAX_TOKENS = 600;

export interface DetectDeps {
  readonly complete: LlmComplete;
  /** Defaults to the built-in text. */
  readonly systemPrompt?: string | undefined;
}

/**
 * Makes a single model call. Fails only if that call does: an answer in any other form reads as
 * "nothing".
 */
export async function detectSurfacingTopic(
  input: DetectInput,
  { complete, systemPrompt = buildDetectSystemPrompt() }: DetectDeps,
): Promise<DetectResult> {
  const answer = await complete({
    system: systemPrompt,
    prompt: buildDetectUserPrompt(input),
    maxTokens: roleTunable('surfacingDetect', 'maxTokens') ?? DEFAULT_MAX_TOKENS,
    temperature: 0,
    jsonSchema: DETECT_RESULT_JSON_SCHEMA,
  });
  const verdict = parseJson(answer);
  const found = readSurfacingTopic(verdict);
  if (!found) return { detected: false };
  if (asRecord(verdict)['detected'] !== true) return { detected: false, topic: found.topic };
  return { materiality: 'medium', ...found, detected: true };
}
