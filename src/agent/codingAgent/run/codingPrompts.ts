/*
 * Writes the two texts that a coding run starts from: the standing instructions, and the task in
 * the engineer's words. For a resumed run, the task also carries the earlier steps and the
 * worktree's changes, each cut to a limit of its own. Both prompts are built as lists of lines, in
 * which an optional line is spread from an array, so that leaving it out doesn't leave a blank
 * line.
 */
import { cutText } from '../../../shared/text.ts';
import { type CodingRunRequest, requestFor } from '../record/codingRun.ts';
import { atSentenceStart, MACHINE, UNNAMED_ENGINEER } from '../record/engineerName.ts';

/** `extraLine` is for trying out changes to the prompt. */
export function codingSystemPrompt({
  worktree,
  scratch,
  engineer = UNNAMED_ENGINEER,
  extraLine,
}: {
  readonly worktree: string;
  readonly scratch: boolean;
  /**
   * Only undefined falls back to the unnamed engineer. An empty name would be used as it is.
   */
  readonly engineer?: string | undefined;
  readonly extraLine?: string | undefined;
}): string {
  return [
    `You are Kelvo, ${engineer}'s work assistant, running on their ${MACHINE}.`,
    `${atSentenceStart(engineer)} asked you to do some work. You have a git worktree of your own for it, ${worktree}, and your file and shell tools work inside it.`,
    ...(scratch ? ['It is a new, empty project: git is initialised, with one empty commit.'] : []),
    `You can also read ${engineer}'s context: JIRA tickets, Confluence pages and past meetings, with their transcripts and what was decided.`,
    '',
    `Goal: do what ${engineer} asked, end to end, in this worktree.`,
    'Guardrails: change nothing outside the worktree. Never push.',
    `${atSentenceStart(engineer)} can see your work in the worktree and may change files there too: never reset, clean, stash, check out or delete what isn't yours. If you commit, everything there is committed.`,
    ...(extraLine ? [extraLine] : []),
    'Done when: the change is made, the tests pass (run them), and you have committed on this branch with a message that names the ticket, if there is one.',
    `Then reply to ${engineer} in a few sentences: what changed, which sources you relied on, anything you assumed, anything you did not verify.`,
  ].join('\n');
}

/**
 * These limits are for the kept text alone. The line that says something was cut comes on top.
 */
const MAX_LOG_CHARS = 16_000;
const MAX_DIFF_CHARS = 24_000;

export function codingUserPrompt({
  request,
  ticketKey,
  resume,
  engineer = UNNAMED_ENGINEER,
}: Pick<CodingRunRequest, 'request' | 'ticketKey' | 'resume'> & {
  readonly engineer?: string | undefined;
}): string {
  const words = request.trim();
  // If the request is just the standard sentence for the ticket, it already names the ticket, so
  // quoting it and adding a ticket line would only repeat that.
  const head =
    ticketKey && words === requestFor(ticketKey)
      ? [words]
      : [
          `${atSentenceStart(engineer)} said: "${words}"`,
          ...(ticketKey ? [`Ticket: ${ticketKey}`] : []),
        ];
  if (!resume) return head.join('\n');
  // Input of nothing but spaces counts as none, and the prompt then ends with "Continue the work."
  const input = resume.input?.trim();
  return [
    ...head,
    '',
    'You worked on this in an earlier run. Its steps, oldest first:',
    lastOf(resume.log) || '(no steps)',
    '',
    `The worktree's changes that its base branch doesn't have yet, as a git diff. New files that were never added to git are only named, after "??":`,
    firstOf(resume.diff) || '(no changes)',
    '',
    input ? `${atSentenceStart(engineer)} now says: "${input}"` : 'Continue the work.',
  ].join('\n');
}

/**
 * Keeps the end, since the steps are oldest first and the latest ones matter most for going on.
 * The cut may fall in the middle of a line.
 */
function lastOf(log: string): string {
  if (log.length <= MAX_LOG_CHARS) return log;
  return `… [earlier steps cut]\n${log.slice(-MAX_LOG_CHARS)}`;
}

/**
 * A diff that fits keeps its order. A longer one is split before each file's header and put
 * together again with the shortest parts first, so that what gets cut is the end of the largest.
 */
function firstOf(diff: string): string {
  if (diff.length <= MAX_DIFF_CHARS) return diff;
  // Otherwise, a lockfile could take all the space.
  const parts = diff.split(/^(?=diff --git |\?\? )/m).toSorted((a, b) => a.length - b.length);
  // The split only looks ahead and removes nothing, so the joined parts are as long as `diff`. The
  // count of missing characters below relies on that.
  const kept = cutText(parts.join(''), MAX_DIFF_CHARS);
  return `${kept}\n… [${diff.length - kept.length} more chars of diff]`;
}
