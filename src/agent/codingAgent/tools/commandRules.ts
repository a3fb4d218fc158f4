/** What is checked in a command's text before it runs. The sandbox takes care of the rest. */

/** A word of the shell, including quotes. */
const WORD = String.raw`(?:"[^"]*"|'[^']*'|\\.|[^\s"'\\])+`;
const WITH_VALUE = String.raw`(?:[cC]|-git-dir|-work-tree|-namespace)\s`;
// Each option can be matched in only one way. Otherwise a long row of them would take forever.
const OPTION = String.raw`-${WITH_VALUE}\s*${WORD}|-(?!${WITH_VALUE})${WORD}`;
/**
 * Options are removed before the command is looked at. A row of them such as "-git -git" would otherwise
 * be read again from each one.
 */
const GIT_OPTIONS = new RegExp(String.raw`(?<=\bgit)(?:\s+(?:${OPTION}))+`, 'g');
/** In this folder, commands can only delete temporary files of their own. */
const IN_TMP = String.raw`\/tmp\/(?!\S*\.\.)[\w./*-]+(?![^\s;&|)])`;
const HARMLESS_FOR_RM = new RegExp(String.raw`(?<=\brm)(?:\s+(?:-[A-Za-z]+|${IN_TMP}))+`, 'g');

export function isPush(command: string): boolean {
  return /\bgit\s+push\b/.test(command.replace(GIT_OPTIONS, ''));
}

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
  const text = command.replace(HARMLESS_FOR_RM, '');
  return NEEDS_APPROVAL.find(([pattern]) => pattern.test(text))?.[1];
}
