/** Reads what a page, a file or a server sent. It is unknown until each field has been checked. */

import { asMeetingId, asUserId, type MeetingId, type UserId } from './ids.ts';

export type UnknownRecord = Readonly<Record<string, unknown>>;

export function isRecord(value: unknown): value is UnknownRecord {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** Returns the value if it is a record, otherwise an empty one. */
export function asRecord(value: unknown): UnknownRecord {
  return isRecord(value) ? value : {};
}

/** Returns the field if it is a string, even an empty one. */
export function textField(value: unknown, name: string): string | undefined {
  const field = asRecord(value)[name];
  return typeof field === 'string' ? field : undefined;
}

/** Returns the input's `userId`, or undefined if it is empty or not a string. */
export function userIdOf(value: unknown): UserId | undefined {
  return asUserId(textField(value, 'userId')) || undefined;
}

/** Returns the input's `meetingId`, or undefined if it is empty or not a string. */
export function meetingIdOf(value: unknown): MeetingId | undefined {
  return asMeetingId(textField(value, 'meetingId')) || undefined;
}

/** Returns the integer part of a number, or undefined if the field isn't one. */
export function integerField(value: unknown, name: string): number | undefined {
  const field = asRecord(value)[name];
  return typeof field === 'number' && Number.isFinite(field) ? Math.trunc(field) : undefined;
}

/** Returns the strings in a list. Anything that isn't a list counts as empty. */
export function textsOf(value: unknown): string[] {
  return Array.isArray(value) ? value.filter((item) => typeof item === 'string') : [];
}

/** Returns the records in a list. Anything that isn't a list counts as empty. */
export function recordsOf(value: unknown): UnknownRecord[] {
  return Array.isArray(value) ? value.filter(isRecord) : [];
}

/** Parses JSON as unknown input. Returns undefined if the text isn't JSON. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text) as unknown;
  } catch {
    return undefined;
  }
}
