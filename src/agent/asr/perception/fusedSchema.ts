/*
 * Defines the shape of the answer to a window's single call: tile names, lines and verdict in one
 * object. buildFusedRequest attaches it whatever the prompt version, so a renamed property has to
 * be renamed in every prompt and in the code that reads the answer. The descriptions are
 * instructions too and repeat rules of the prompts, so the two must not contradict each other.
 * Readers such as parseDetect still check each value, and don't rely on the model having kept to
 * the schema.
 */
import { closedObject } from '../closedObject.ts';
import type { GeminiGenerateRequest } from '../types.ts';

/**
 * Times are relative to the window, and the result adds the window's start: an offsetMs of 500 in
 * a window that starts at 1,000,000 becomes a tsMs of 1,000,500. isSelf counts only if the audio
 * can't be read, since measureIsZarn otherwise overwrites it.
 */
const UTTERANCE = closedObject({
  speaker: {
    type: 'string',
    description:
      'Speaker name as read from the video tile, or "Other-1"/"Other-2" etc. if unknown. When a tile label closely matches a known attendee name, use the known spelling EXACTLY.',
  },
  text: { type: 'string', description: 'Verbatim transcribed text for this utterance.' },
  isSelf: {
    type: 'boolean',
    description:
      "true when this utterance came from the RIGHT audio channel (the engineer's own microphone).",
  },
  offsetMs: {
    type: 'number',
    description:
      'Start time of this utterance relative to the start of this audio window, in milliseconds.',
  },
});

/**
 * The enum values must equal CARD_TYPES and MATERIALITY_LEVELS in detectVerdict.ts. A value added
 * only here would be lost there: an unknown type is left out, and an unknown materiality becomes
 * 'medium'. Text that doesn't apply is an empty string rather than null, and parseDetect leaves
 * such fields out of its verdict.
 */
const DETECT = closedObject({
  detected: {
    type: 'boolean',
    description: 'true when the window holds one concrete, surfaceable topic.',
  },
  topic: {
    type: 'string',
    description: 'Short noun phrase naming the topic. Empty string when detected is false.',
  },
  type: {
    type: 'string',
    enum: ['context', 'comparison', 'investigation'],
    description:
      'context = grounding/background; comparison = two options weighed; investigation = a thing to check. Use "context" when detected is false.',
  },
  triggerPhrase: {
    type: 'string',
    description:
      'The exact transcript phrase that triggered detection. Empty string when detected is false.',
  },
  materiality: {
    type: 'string',
    enum: ['high', 'medium', 'low'],
    description:
      'How much grounding this would MATERIALLY help the engineer act or decide RIGHT NOW — judged for the ENGINEER personally, using who said what. high = a live decision/disagreement/tradeoff involving the engineer, or a question they could answer or should raise. medium = a real topic worth context for them but lower stakes. low = concrete but nothing for the engineer to decide or ground — including ANOTHER attendee\'s routine status update that does not touch the engineer\'s work. Use "low" when detected is false.',
  },
  affectsUser: {
    type: 'boolean',
    description:
      "true ONLY when the topic directly involves the engineer (the RIGHT-channel speaker): their ticket/system/area, a decision they are part of, or a question they could answer or should raise. Someone else's status update with no impact on the engineer's work = false. Use false when detected is false.",
  },
  directedQuestion: {
    type: 'string',
    description:
      'The question another participant just directed AT the engineer — addressed by name or clearly to them — verbatim. Only questions FROM other speakers (isSelf:false) TO the engineer. Empty string when no one directly asked the engineer anything in this window.',
  },
});

/** The tiles come first, so that the model has read who is there before it names a speaker. */
export const FUSED_PERCEPTION_JSON_SCHEMA: GeminiGenerateRequest['jsonSchema'] = {
  name: 'fused_perception_result',
  schema: closedObject(
    {
      tileNames: {
        type: 'array',
        items: { type: 'string' },
        description:
          'Every participant NAME LABEL you can READ printed on the video-call tiles in this screenshot, exactly as written. A spelling record of who is in the room; it does not change how you attribute the utterances above. Omit truncated labels (ending "…"), avatar initials ("AA"), and any non-name UI text. Empty array when there is no screenshot or no legible label.',
      },
      utterances: {
        type: 'array',
        items: UTTERANCE,
        description: 'Diarized transcript utterances in chronological order.',
      },
      detect: {
        ...DETECT,
        description:
          'Topic detection for the live copilot, decided from the diarized utterances above plus the prior transcript.',
      },
    },
    ['utterances', 'tileNames', 'detect'],
  ),
};
