/** What is checked in a command's text before it runs. The sandbox takes care of the rest. */
import { settingVariables } from '../git/gitSetting.ts';

/** A word of the shell, including quotes. */
const WORD = String.raw`(?:"[^"]*"|'[^']*'|\\.|[^\s"'\\])+`;
const WITH_VALUE = String.raw`(?:[cC]|-git-dir|-work-tree|-namespace)\s`;
// Each option can be matched in only one way. Otherwise a long row of them would take forever.
const OPTION = String.raw`-${WITH_VALUE}\s*${WORD}|-(?!${WITH_VALUE})${WORD}`;
/**
 * Options are removed before the command is looked at. A row of them such as "-git -git" would otherwise be
 * read again from each one.
 */
const GIT_OPTIONS = new RegExp(String.raw`(?<=\bgit)(?:\s+(?:${OPTION}))+`, 'g');
const RM_OPTIONS = /(?<=\brm)(?:\s+-[A-Za-z]+)+/g;

export function isPush(command: string): boolean {
  return /\bgit\s+push\b/.test(command.replace(GIT_OPTIONS, ''));
}

/**
 * Keeps git from pushing if the command is worded in some other way. Git reads these settings before it
 * looks for an address, and fails if their value is neither yes nor no. The second one is for `git
 * send-pack`, which doesn't need `push`.
 */
export const PUSH_BREAKERS = {
  followTags: 'Kelvo never pushes',
  gpgSign: 'Kelvo never pushes',
};

/** Git's settings in every repository that a command uses. */
const GIT_SETTINGS = {
  'push.followTags': PUSH_BREAKERS.followTags,
  'push.gpgSign': PUSH_BREAKERS.gpgSign,
  // Commands can't read the engineer's keys.
  'commit.gpgSign': 'false',
  'tag.gpgSign': 'false',
  'tag.forceSignAnnotated': 'false',
  'merge.verifySignatures': 'false',
  'log.showSignature': 'false',
};

/** The same as variables, which override every file. */
export const GIT_ENV = settingVariables(
  Object.entries(GIT_SETTINGS).map(([key, value]) => ({ key, value })),
);

const NEEDS_APPROVAL: readonly (readonly [pattern: RegExp, reason: string])[] = [
  [
    /\bmigrate\s+(?:reset|deploy|dev)\b|\bdb\s+(?:push|drop)\b|(?<!\S)--force-reset\b|\bdropdb\b/,
    'changes a database',
  ],
  [/\brm\s+(?:\/|~|\$HOME\b|\.\.)/, 'deletes outside the worktree'],
  [/\b(?:npm|yarn|pnpm)\s+publish\b/, 'publishes a package'],
];

/** Returns why the engineer has to approve the command first, or undefined if it can simply run. */
export function approvalReason(command: string): string | undefined {
  const text = command.replace(RM_OPTIONS, '');
  return NEEDS_APPROVAL.find(([pattern]) => pattern.test(text))?.[1];
}
