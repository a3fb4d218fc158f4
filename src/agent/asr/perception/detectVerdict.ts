import { asRecord, textField } from '../../../shared/input.ts';
import { cutText } from '../../../shared/text.ts';
import type { FusedDetect } from '../types.ts';

const CARD_TYPES = ['context', 'comparison', 'investigation'] as const;
const MATERIALITY_LEVELS = ['high', 'medium', 'low'] as const;

/**
 * Nobody says more than this in one window. A longer text comes from a model that loops, and every
 * later window's context would include it.
 */
const MAX_CHARS = 1000;

export const EMPTY_DETECT: FusedDetect = { detected: false, affectsUser: false };

/** Returns the verdict in a model's answer. A question put to the engineer always deserves a card. */
export function parseDetect(raw: unknown): FusedDetect {
  const answer = asRecord(raw);
  const text = (name: string): string => cutText(textField(raw, name)?.trim() ?? '', MAX_CHARS);
  const topic = text('topic');
  const directedQuestion = text('directedQuestion');
  const triggerPhrase = text('triggerPhrase') || directedQuestion;
  const type = CARD_TYPES.find((known) => known === answer['type']);
  const shown = { ...(type ? { type } : {}), ...(triggerPhrase ? { triggerPhrase } : {}) };

  if (directedQuestion) {
    return {
      detected: true,
      topic: topic || directedQuestion,
      ...shown,
      materiality: 'high',
      affectsUser: true,
      directedQuestion,
    };
  }
  if (answer['detected'] !== true || !topic)
    return topic ? { ...EMPTY_DETECT, topic } : EMPTY_DETECT;
  return {
    detected: true,
    topic,
    ...shown,
    materiality: MATERIALITY_LEVELS.find((known) => known === answer['materiality']) ?? 'medium',
    affectsUser: answer['affectsUser'] === true,
  };
}
