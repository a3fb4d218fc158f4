import { parseJson, textField } from '../../shared/input.ts';

/**
 * Returns a credential without characters that nobody can see. Web pages and chats put them between
 * others, so they come along when a key is copied, and no request could be sent with them.
 */
export function withoutInvisible(value: string): string {
  return value.replace(/[\p{Default_Ignorable_Code_Point}\p{Cf}]/gu, '');
}

/** Returns whether a value, or the token in a record like Jira's, has only characters that keys have. */
export function canBeKey(value: string): boolean {
  const key = textField(parseJson(value), 'apiKey') ?? value;
  return /^[\x20-\x7e]*$/.test(withoutInvisible(key).trim());
}
