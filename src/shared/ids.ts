/**
 * Whose data something is, and which meeting it belongs to. Both are plain strings at run time. Their
 * types make sure that neither is passed as the other, and that no other string is passed as either.
 *
 * `Uncapitalize` is only there for the compiler: it accepts an id that is written out, as in tests, but
 * not a `string`. An id may start with any character.
 */

declare const idOf: unique symbol;

export type UserId = Uncapitalize<string> & { readonly [idOf]?: 'user' };
export type MeetingId = Uncapitalize<string> & { readonly [idOf]?: 'meeting' };

/**
 * For a string from outside that identifies a user: a channel's input, a file, a flag. Undefined stays
 * undefined.
 */
export function asUserId<Text extends string | undefined>(text: Text) {
  return text as UserId | Exclude<Text, string>;
}

/** For a string from outside that identifies a meeting. Undefined stays undefined. */
export function asMeetingId<Text extends string | undefined>(text: Text) {
  return text as MeetingId | Exclude<Text, string>;
}
