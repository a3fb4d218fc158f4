import { DISK_FULL, isDiskFull } from '../../src/shared/diskFull.ts';

/**
 * Replaces the program's messages with what a person would say. The program words them for all its
 * callers.
 */
const PLAIN: readonly (readonly [pattern: RegExp, plain: string])[] = [
  [/\bnot a git repository\b/, 'This folder isn’t a git repository.'],
  [/^Repository already configured/, 'Kelvo already has this repository.'],
  [/^Repository path no longer exists/, 'This folder isn’t there any more.'],
  [
    /^(migration|fetch) failed$/,
    'The facts in your account can’t be read right now. Try again later.',
  ],
  [/^Slack connection cancelled/, 'The Slack window was closed before you signed in.'],
  [/^Timed out waiting for Slack/, 'Nobody signed in within five minutes.'],
  [/^Could not (load|reach) Slack/, 'Slack can’t be reached. Are you online?'],
  [/^Slack rejected/, 'Slack didn’t accept the sign-in. Sign in again.'],
];

export function inPlainWords(reason: string): string {
  if (isDiskFull(reason)) return DISK_FULL;
  const known = PLAIN.find(([pattern]) => pattern.test(reason));
  if (known) return known[1];
  // Some messages name the operation instead of the program, or say "Mac" on any system.
  return reason.replace(/^[a-z-]+:[a-z-]+(?= )/, 'Kelvo').replace(/\bthis Mac\b/, 'this computer');
}
