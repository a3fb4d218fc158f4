/*
 * Builds one sentence from two independent choices: the ticket decides what is done and where to
 * look, the target decides where the work happens.
 */
import type { CodingTarget } from '../record/codingSession.ts';

/** Returns the plan that the engineer sees if the model didn't write one. */
export function templateBrief({
  ticketKey,
  target,
  targetName,
}: {
  readonly ticketKey: string | null | undefined;
  readonly target: CodingTarget;
  readonly targetName: string;
}): string {
  // An empty key counts as no ticket, just like null, so `work on` never stands without a key.
  const what = ticketKey ? `work on ${ticketKey}` : 'do this';
  const where =
    target === 'scratch' ? `as a new project, ${targetName}` : `in a new worktree of ${targetName}`;
  const look = ticketKey
    ? "checking the ticket, Confluence and your meetings for anything it doesn't say"
    : 'checking your tickets, Confluence and meetings where they help';
  return `I'll ${what} ${where}, ${look}. Then tests and a commit on its own branch; nothing is pushed.`;
}
