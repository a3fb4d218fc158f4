/** What is looked for in a command before it runs. The sandbox guards the rest. */

/** A word of the shell, quotes included. */
const WORD = String.raw`(?:"[^"]*"|'[^']*'|\\.|[^\s"'\\])+`;
const WITH_VALUE = String.raw`(?:[cC]|-git-dir|-work-tree|-namespace)\s`;
// Each option can be read in one way only: a long row of them would take for ever otherwise.
const OPTION = String.raw`-${WITH_VALUE}\s*${WORD}|-(?!${WITH_VALUE})${WORD}`;
const PUSH = new RegExp(String.raw`\bgit(?:\s+(?:${OPTION}))*\s+push\b`);

export function isPush(command: string): boolean {
  return PUSH.test(command);
}

/**
 * For git in a command that is worded in some other way. It reads these settings before it looks for an
 * address, and dies of what is neither yes nor no; the second one is for `git send-pack`, which needs no `push`.
 */
export const PUSH_BREAKERS = {
  GIT_CONFIG_COUNT: '2',
  GIT_CONFIG_KEY_0: 'push.followTags',
  GIT_CONFIG_VALUE_0: 'Kelvo never pushes',
  GIT_CONFIG_KEY_1: 'push.gpgSign',
  GIT_CONFIG_VALUE_1: 'Kelvo never pushes',
};

const NEEDS_APPROVAL: readonly (readonly [pattern: RegExp, reason: string])[] = [
  [
    /\bmigrate\s+(?:reset|deploy|dev)\b|\bdb\s+(?:push|drop)\b|(?<!\S)--force-reset\b|\bdropdb\b/,
    'changes a database',
  ],
  [/\brm(?:\s+-[A-Za-z]+)*\s+(?:\/|~|\$HOME\b|\.\.)/, 'deletes outside the worktree'],
  [/\b(?:npm|yarn|pnpm)\s+publish\b/, 'publishes a package'],
];

/** Why the engineer has to agree first; none when it can simply run. */
export function approvalReason(command: string): string | undefined {
  return NEEDS_APPROVAL.find(([pattern]) => pattern.test(command))?.[1];
}
