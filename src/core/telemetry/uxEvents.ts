import { isRecord } from '../../shared/input.ts';
import type { TelemetryEvent } from '../../shared/telemetry.ts';

export const UX_CARD_ACTIONS = [
  'surfaced',
  'visible',
  'expanded',
  'drilldown',
  'pinned',
  'copied_external',
  'dismissed',
] as const;
/** Why a card was no help. */
export const CARD_REASONS = ['wrong', 'too_late', 'wrong_level', 'already_knew'] as const;
/** While the meeting goes on, or when it is looked at later. */
export const CARD_SURFACES = ['live', 'review'] as const;
export const CHAT_ACTIONS = ['open', 'turn'] as const;
export const CHAT_MODES = ['detail', 'thread'] as const;
export const CONSULT_ACTIONS = ['open', 'submit'] as const;
export const BRIEFING_ACTIONS = ['open', 'expand'] as const;
export const BRIEFING_TOUCHPOINTS = ['morning_overview', 'upcoming'] as const;
export const OUTCOME_VERDICTS = ['yes', 'no', 'not_needed'] as const;
export const MOMENT_VALENCES = ['positive', 'negative', 'neutral'] as const;
export const CORRECTION_TYPES = ['speaker_name', 'project_memory', 'fact'] as const;

type FieldTest = (value: unknown) => boolean;

const oneOf =
  (list: readonly string[]): FieldTest =>
  (value) =>
    list.some((item) => item === value);
const uxStr: FieldTest = (value) => typeof value === 'string' && value !== '';
const uxNum: FieldTest = Number.isFinite;

interface UxKind {
  /** Without one of these the event says nothing. */
  readonly required: Readonly<Record<string, FieldTest>>;
  readonly optional: Readonly<Record<string, FieldTest>>;
}

/** What can pass, in the order in which it is written. A field that is missing here never does. */
const UX_KINDS: ReadonlyMap<unknown, UxKind> = new Map<string, UxKind>([
  [
    'card_event',
    {
      required: { action: oneOf(UX_CARD_ACTIONS) },
      optional: {
        meetingId: uxStr,
        cardId: uxStr,
        msSinceSurfaced: uxNum,
        msSinceTriggerWindow: uxNum,
        reason: oneOf(CARD_REASONS),
        surface: oneOf(CARD_SURFACES),
      },
    },
  ],
  [
    'chat_event',
    {
      required: { action: oneOf(CHAT_ACTIONS) },
      optional: { meetingId: uxStr, cardId: uxStr, mode: oneOf(CHAT_MODES), turnIndex: uxNum },
    },
  ],
  [
    'consult_event',
    { required: { action: oneOf(CONSULT_ACTIONS) }, optional: { meetingId: uxStr } },
  ],
  [
    'briefing_event',
    {
      required: { action: oneOf(BRIEFING_ACTIONS), touchpoint: oneOf(BRIEFING_TOUCHPOINTS) },
      optional: {},
    },
  ],
  [
    'meeting_outcome',
    { required: { helped: oneOf(OUTCOME_VERDICTS) }, optional: { meetingId: uxStr } },
  ],
  [
    'moment_flag',
    { required: {}, optional: { meetingId: uxStr, valence: oneOf(MOMENT_VALENCES) } },
  ],
  [
    'correction_event',
    { required: { correctionType: oneOf(CORRECTION_TYPES) }, optional: { meetingId: uxStr } },
  ],
]);

/**
 * The page's event built anew from what may be in it, or null when it is none. The page is not
 * trusted: nothing that a person said or wrote gets through here.
 */
export function sanitizeUxEvent(raw: unknown): TelemetryEvent | null {
  if (!isRecord(raw)) return null;
  const { kind } = raw;
  const fields = UX_KINDS.get(kind);
  if (!fields) return null;
  const event: Record<string, unknown> = { kind };
  for (const [name, passes] of Object.entries(fields.required)) {
    if (!passes(raw[name])) return null;
    event[name] = raw[name];
  }
  for (const [name, passes] of Object.entries(fields.optional)) {
    if (passes(raw[name])) event[name] = raw[name];
  }
  return event as unknown as TelemetryEvent;
}
