/*
 * Puts a session's record into words for the page: its state, its name, the line of details and
 * the question before it is deleted. The functions only read the record, and `showState` also
 * changes the badge that it is given. The details are a list of strings and nodes, so the cost can
 * be emphasized among plain text.
 */
import { el } from '../../../ui/elements.ts';
import {
  branchLabel,
  type CodingSessionRecord,
  type CodingSessionState,
} from '../record/codingSession.ts';
import type { CodingSessionView } from '../sessions/views.ts';

/**
 * The type requires a label for each state, so a new state without one doesn't compile.
 */
const STATES: Readonly<Record<CodingSessionState, string>> = {
  running: '◐ working',
  waiting: '● waiting for you',
  interrupted: '⏸ interrupted',
  review: '✓ ready for review',
  'handed-off': '→ handed off',
  closed: 'closed',
};

export function showState(badge: HTMLElement, state: CodingSessionState): void {
  badge.className = `badge ${state}`;
  const text = STATES[state];
  // Screen readers read a status aloud again whenever it is set.
  if (badge.textContent !== text) badge.textContent = text;
}

export function labelOf({ ticketKey, title }: CodingSessionRecord): string {
  return ticketKey ? `${ticketKey} · ${title}` : title;
}

export const isClosed = ({ state }: CodingSessionRecord) =>
  state === 'handed-off' || state === 'closed';

/** Returns where the session's files are, what it has cost and what is still waiting. */
export function metaOf({
  record,
  running,
  stopping,
  queued: { length: queued },
}: CodingSessionView): (Node | string)[] {
  const { endNote, worktreePath, costUsd } = record;
  // Parts that don't apply are spread as empty lists, so they leave no separator behind.
  const parts = [
    ...(stopping ? ['Stopping'] : []),
    ...(endNote && !running ? [endNote] : []),
    // The home folder's path adds nothing.
    worktreePath.replace(/^.*(?=\/Kelvo\/coding\/)/, '~'),
    branchLabel(record),
    el('strong', {}, `$${(costUsd || 0).toFixed(2)}`),
    ...(queued > 0
      ? [`${queued} ${queued === 1 ? 'message' : 'messages'} waiting for the next turn`]
      : []),
  ];
  // A separator goes before each part except the first: `a, b` becomes `a · b`.
  return parts.flatMap((part, index) => (index === 0 ? [part] : [' · ', part]));
}

/** Returns what the engineer is asked before a session is deleted. */
export function deletionWarning(record: CodingSessionRecord, running: boolean): string {
  // The state is checked before the target, so a session that was handed off gets the message that
  // its files stay, even if its target is `scratch`.
  const { state, target, branch, detachedAt, worktreePath, repoPath } = record;
  const first = running ? 'The agent is still working — it will be stopped first.\n\n' : '';
  if (state === 'handed-off') {
    return `${first}Remove this session from Kelvo? The worktree and branch ${branch} you took over stay exactly as they are.`;
  }
  if (target === 'scratch') {
    return `${first}Delete this session and its project folder?\n\n${worktreePath}\n\nEverything in that folder is deleted. This can't be undone.`;
  }
  const kept = detachedAt ? ` Commits that are on no branch are kept on ${branch}.detached.` : '';
  return `${first}Delete this session, its worktree and the branch ${branch} from ${repoPath}?\n\nChanges that aren't committed are lost, and so are commits on that branch that aren't merged anywhere else. This can't be undone.${kept}`;
}
