/**
 * Whose data it is, and which meeting it belongs to. Both are plain strings at run time; their types
 * keep one from being passed as the other, and any other text from being passed as either.
 *
 * `Uncapitalize` is there for the compiler alone: it takes an id that is written out, as in tests, but
 * no `string`. An id may begin with any character.
 */

declare const idOf: unique symbol;

export type UserId = Uncapitalize<string> & { readonly [idOf]?: 'user' };
export type MeetingId = Uncapitalize<string> & { readonly [idOf]?: 'meeting' };

/** For a text from outside that names a user: a channel's input, a file, a flag. None stays none. */
export function asUserId<Text extends string | undefined>(text: Text) {
  return text as UserId | Exclude<Text, string>;
}

/** The same for a meeting. */
export function asMeetingId<Text extends string | undefined>(text: Text) {
  return text as MeetingId | Exclude<Text, string>;
}
