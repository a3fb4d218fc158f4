import type { MeetingId } from '../../shared/ids.ts';
import { isRecord } from '../../shared/input.ts';
import type { EventFields, EventScope, TelemetryKind } from '../../shared/telemetry.ts';

export const UX_CARD_ACTIONS = [
  'surfaced',
  'visible',
  'expanded',
  'drilldown',
  'pinned',
  'copied_external',
  'dismissed',
] as const;
/** Why a card didn't help. */
export const CARD_REASONS = ['wrong', 'too_late', 'wrong_level', 'already_knew'] as const;
/** During the meeting, or when it is reviewed later. */
export const CARD_SURFACES = ['live', 'review'] as const;
export const CHAT_ACTIONS = ['open', 'turn'] as const;
export const CHAT_MODES = ['detail', 'thread'] as const;
export const CONSULT_ACTIONS = ['open', 'submit'] as const;
export const BRIEFING_ACTIONS = ['open', 'expand'] as const;
export const BRIEFING_TOUCHPOINTS = ['morning_overview', 'upcoming'] as const;
export const OUTCOME_VERDICTS = ['yes', 'no', 'not_needed'] as const;
export const MOMENT_VALENCES = ['positive', 'negative', 'neutral'] as const;
export const CORRECTION_TYPES = ['speaker_name', 'project_memory', 'fact'] as const;

/** A field that is accepted, and what remains of it. */
interface UxField<Value = unknown, IsRequired = boolean> {
  readonly passes: (value: unknown) => value is Value;
  /** Without this field, the event is useless. */
  readonly isRequired: IsRequired;
}

const maybe = <Value>(passes: UxField<Value>['passes']): UxField<Value, false> => ({
  passes,
  isRequired: false,
});
const oneOf =
  <const Item extends string>(list: readonly Item[]) =>
  (value: unknown): value is Item =>
    list.some((item) => item === value);
const required = <const Item extends string>(list: readonly Item[]): UxField<Item, true> => ({
  passes: oneOf(list),
  isRequired: true,
});
const isText = (value: unknown): value is string => typeof value === 'string' && value !== '';
/** An id may be any string. Ids only say what an event belongs to, and aren't part of its fields. */
const uxStr = { ...maybe(isText), isId: true } as const;
const uxMeeting = { ...maybe((value): value is MeetingId => isText(value)), isId: true } as const;
const uxNum = maybe((value): value is number => Number.isFinite(value));

/** Every field that the event has in the log, and what it may belong to. */
type UxFields<Kind extends TelemetryKind> = {
  readonly [Name in keyof EventFields[Kind]]: UxField<EventFields[Kind][Name]> & { isId?: never };
} & { readonly [Name in keyof EventScope]?: UxField<EventScope[Name]> };

/**
 * What is accepted, in the order in which it is written. A field that is missing here is always
 * dropped.
 */
const UX_KINDS = {
  card_event: {
    action: required(UX_CARD_ACTIONS),
    meetingId: uxMeeting,
    cardId: uxStr,
    msSinceSurfaced: uxNum,
    msSinceTriggerWindow: uxNum,
    reason: maybe(oneOf(CARD_REASONS)),
    surface: maybe(oneOf(CARD_SURFACES)),
  },
  chat_event: {
    action: required(CHAT_ACTIONS),
    meetingId: uxMeeting,
    cardId: uxStr,
    mode: maybe(oneOf(CHAT_MODES)),
    turnIndex: uxNum,
  },
  consult_event: { action: required(CONSULT_ACTIONS), meetingId: uxMeeting },
  briefing_event: {
    action: required(BRIEFING_ACTIONS),
    touchpoint: required(BRIEFING_TOUCHPOINTS),
  },
  meeting_outcome: { helped: required(OUTCOME_VERDICTS), meetingId: uxMeeting },
  moment_flag: { meetingId: uxMeeting, valence: maybe(oneOf(MOMENT_VALENCES)) },
  correction_event: { correctionType: required(CORRECTION_TYPES), meetingId: uxMeeting },
} as const satisfies { readonly [Kind in TelemetryKind]?: UxFields<Kind> };

type UxKinds = typeof UX_KINDS;
type RequiredNames<Fields> = {
  [Name in keyof Fields]: Fields[Name] extends UxField<unknown, true> ? Name : never;
}[keyof Fields];
type Values<Fields> = {
  readonly [Name in keyof Fields]: Fields[Name] extends UxField<infer Value> ? Value : never;
};

/** What the page can report. */
export type UxEvent = {
  [Kind in keyof UxKinds]: { readonly kind: Kind } & Values<
    Pick<UxKinds[Kind], RequiredNames<UxKinds[Kind]>>
  > &
    Partial<Values<Omit<UxKinds[Kind], RequiredNames<UxKinds[Kind]>>>>;
}[keyof UxKinds];

/**
 * Rebuilds the page's event from the fields that it may have, or returns null if it isn't valid. The
 * page isn't trusted: nothing that a person said or wrote may get through here.
 */
export function sanitizeUxEvent(raw: unknown): UxEvent | null {
  if (!isRecord(raw)) return null;
  const { kind } = raw;
  if (typeof kind !== 'string' || !Object.hasOwn(UX_KINDS, kind)) return null;
  const event: Record<string, unknown> = { kind };
  const fields: Readonly<Record<string, UxField>> = UX_KINDS[kind as keyof UxKinds];
  for (const [name, { passes, isRequired }] of Object.entries(fields)) {
    if (passes(raw[name])) event[name] = raw[name];
    else if (isRequired) return null;
  }
  return event as unknown as UxEvent;
}
