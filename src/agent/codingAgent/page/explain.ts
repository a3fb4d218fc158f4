/*
 * Turns the reason of a failed request into an error that the page can show. A full disk is
 * checked first, then the patterns in order, and the first match supplies the advice. Specific
 * patterns therefore have to stay above the general one for `fatal:` and `error:`. A match keeps
 * the raw reason beside the advice, and without one the reason itself becomes the message.
 */
import { DISK_FULL, isDiskFull } from '../../../shared/diskFull.ts';
import { ExplainedFailure } from '../../../ui/messages.ts';

/** What the engineer can do about failures that come from git, the system or an editor. */
const ADVICE: readonly (readonly [pattern: RegExp, advice: string])[] = [
  [/^git was stopped \(timeout\)/, 'Git took too long. Try again when the computer is less busy.'],
  [
    /not a git repository/,
    'The folder isn’t a git repository any more. In Kelvo’s Settings, choose where the repository is now.',
  ],
  [
    /'refs\/heads\/kelvo' exists/,
    'Kelvo’s branches are called “kelvo/…”, and git doesn’t allow that next to your branch “kelvo”. Rename yours, then try again.',
  ],
  [
    /\.lock': File exists/,
    'Another git command is changing the repository, or was interrupted. Once none is running, delete the lock file that git names, then try again.',
  ],
  [
    /\b(?:smudge|filter-process|external filter)\b/,
    'The repository needs a program for some of its files, such as Git LFS, and that failed. Check that it is installed, then try again.',
  ],
  [
    /dubious ownership/,
    'The repository belongs to another user of this computer, so git doesn’t trust it.',
  ],
  [
    /permission denied|unable to create|^E(?:ACCES|PERM)\b/im,
    'Kelvo isn’t allowed to change some of the files. Check who they belong to, then try again.',
  ],
  [
    /^code could not be started|Visual Studio Code/,
    'VS Code or its command “code” isn’t installed.',
  ],
  [
    /^(?:fatal|error): /m,
    'Git can’t work with the repository. The details say why. Once that is solved, try again.',
  ],
];

/**
 * Returns a failure in plain words. Most reasons are already worded for the engineer. With others, the
 * exact words stay available.
 */
export function explain(reason: string, failure: string): Error {
  const advice = isDiskFull(reason)
    ? DISK_FULL
    : ADVICE.find(([pattern]) => pattern.test(reason))?.[1];
  // The full stop is added here, so `failure` has to come without one.
  if (advice !== undefined) return new ExplainedFailure(`${failure}. ${advice}`, reason);
  // `not now` becomes `Not now`. If the reason is empty, `failure` is all there is to show.
  return new Error(reason.charAt(0).toUpperCase() + reason.slice(1) || failure);
}
