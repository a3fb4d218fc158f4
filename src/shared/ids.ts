/**
 * Whose data it is, and which meeting it belongs to. Both are plain strings at run time;
 * their types keep one from being passed as the other.
 */

declare const idOf: unique symbol;

export type UserId = string & { readonly [idOf]?: 'user' };
export type MeetingId = string & { readonly [idOf]?: 'meeting' };

/** For a text from outside that names a user: a channel's input, a file, a flag. */
export function asUserId(text: string): UserId {
  return text as UserId;
}

/** For a text from outside that names a meeting. */
export function asMeetingId(text: string): MeetingId {
  return text as MeetingId;
}
