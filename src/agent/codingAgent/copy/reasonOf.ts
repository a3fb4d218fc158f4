import { DISK_FULL, isDiskFull } from '../../../shared/diskFull.ts';
import { errorText } from '../../../shared/errors.ts';
import { cutText } from '../../../shared/text.ts';

const MAX_CHARS = 300;

/** Returns why something has failed, for a note to the engineer and the agent. Git can say a lot. */
export const reasonOf = (error: unknown): string =>
  isDiskFull(error) ? DISK_FULL : cutText(errorText(error).split('\n', 1)[0]!, MAX_CHARS);
