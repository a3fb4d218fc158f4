import { CARD_TYPES, type SurfacingCardPayload } from '../../data/memory/card.ts';
import { asRecord, textField } from '../../shared/input.ts';

export const MATERIALITY_LEVELS = ['high', 'medium', 'low'] as const;

/** How much it would help the engineer right now to know more about a topic. */
export type DetectMateriality = (typeof MATERIALITY_LEVELS)[number];

/** Something in the meeting that deserves a card. */
export interface SurfacingTopic {
  readonly topic: string;
  readonly type?: SurfacingCardPayload['type'];
  /** The words that raised it. */
  readonly triggerPhrase?: string;
  readonly materiality?: DetectMateriality;
  /** Whether it concerns the engineer. Missing if that wasn't judged. */
  readonly affectsUser?: boolean;
  /** What another participant has just asked the engineer. */
  readonly directedQuestion?: string;
}

/** Returns the topic in a verdict, whatever else it says. Fields of the wrong type are left out. */
export function readSurfacingTopic(verdict: unknown): SurfacingTopic | undefined {
  const fields = asRecord(verdict);
  const text = (name: string): string | undefined => textField(verdict, name)?.trim();
  const topic = text('topic');
  if (!topic) return undefined;
  const type = CARD_TYPES.find((one) => one === fields['type']);
  const triggerPhrase = text('triggerPhrase');
  const materiality = MATERIALITY_LEVELS.find((one) => one === fields['materiality']);
  const { affectsUser } = fields;
  const directedQuestion = text('directedQuestion');
  return {
    topic,
    ...(type && { type }),
    ...(triggerPhrase && { triggerPhrase }),
    ...(materiality && { materiality }),
    ...(typeof affectsUser === 'boolean' && { affectsUser }),
    ...(directedQuestion && { directedQuestion }),
  };
}
