import { failureText } from './failureText.ts';

/** What people read if something can't be stored for lack of space. */
export const DISK_FULL = 'The disk is full. Free up some space, then try again.';

/** Returns whether something failed because there was no space left, for anybody or for this user. */
export function isDiskFull(error: unknown): boolean {
  return /ENOSPC|EDQUOT|[Nn]o space left|Out of diskspace|disk is full/.test(failureText(error));
}
