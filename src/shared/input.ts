/**
 * Reading what a page, a file or a server handed over: unknown until each field was looked at.
 */

import { asMeetingId, asUserId, type MeetingId, type UserId } from './ids.ts';

export type UnknownRecord = Readonly<Record<string, unknown>>;

export function isRecord(value: unknown): value is UnknownRecord {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** The value as a record; anything else reads as an empty one. */
export function asRecord(value: unknown): UnknownRecord {
  return isRecord(value) ? value : {};
}

/** The field when it is a text, the empty one included. */
export function textField(value: unknown, name: string): string | undefined {
  const field = asRecord(value)[name];
  return typeof field === 'string' ? field : undefined;
}

/** The input's `userId`; none when it is empty or no text. */
export function userIdOf(value: unknown): UserId | undefined {
  return asUserId(textField(value, 'userId')) || undefined;
}

/** The input's `meetingId`; none when it is empty or no text. */
export function meetingIdOf(value: unknown): MeetingId | undefined {
  return asMeetingId(textField(value, 'meetingId')) || undefined;
}

/** The whole part of a number; none when the field isn't one. */
export function wholeField(value: unknown, name: string): number | undefined {
  const field = asRecord(value)[name];
  return typeof field === 'number' && Number.isFinite(field) ? Math.trunc(field) : undefined;
}

/** The texts of a list; anything but a list reads as an empty one. */
export function textsOf(value: unknown): string[] {
  return Array.isArray(value) ? value.filter((item) => typeof item === 'string') : [];
}

/** The records of a list; anything but a list reads as an empty one. */
export function recordsOf(value: unknown): UnknownRecord[] {
  return Array.isArray(value) ? value.filter(isRecord) : [];
}

/** JSON as unknown input, or none when the text is not JSON. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text) as unknown;
  } catch {
    return undefined;
  }
}
