/*
 * Turns the stored coding sessions of one user into a single text that other agents can read.
 * `read` filters and sorts the records, then `answer` returns either the list or, if a query finds
 * a session, its description. That description combines the session record, its step events and
 * what git says about its commits. A git command that fails only makes its own part "unavailable",
 * whereas a failure to load sessions or events rejects the read. The finished text is cut to the
 * budget last.
 */
import { existsSync } from 'node:fs';

import type { CodingSessionReader } from '../../../core/tools/codingSessionReader.ts';
import type { UserId } from '../../../shared/ids.ts';
import { toLocalISO } from '../../../shared/localTime.ts';
import { compareTexts, cutText } from '../../../shared/text.ts';
import { runSafeGit } from '../git/safeGit.ts';
import {
  branchLabel,
  type CodingSessionRecord,
  type CodingSessionState,
} from '../record/codingSession.ts';
import type { CodingStepEvent } from '../record/codingStep.ts';
import { UNNAMED_ENGINEER } from '../record/engineerName.ts';
import type { InWorktree } from '../sandbox/inWorktree.ts';

/**
 * Counted in string length, with the truncation mark included. The last message has its own
 * smaller limit, so that a long one leaves room for the questions and changes after it.
 */
export const CODING_SESSION_TEXT_BUDGET = 6_000;
const MESSAGE_BUDGET = 2_500;
const LISTED_SESSIONS = 10;
const SHOWN_QUESTIONS = 5;
const SHOWN_COMMITS = 20;
const SHOWN_FILES = 30;

/**
 * A function and not a constant, because two of the labels contain the engineer's name.
 */
const stateLabels = (engineer: string): Readonly<Record<CodingSessionState, string>> => ({
  running: 'Kelvo is working on it',
  waiting: `waiting for ${engineer}`,
  interrupted: 'interrupted (resume from the phone or the desk)',
  review: 'ready for review',
  'handed-off': `handed off to ${engineer}`,
  closed: 'did not start',
});

interface CodingSessionSources {
  readonly sessions: () => Promise<readonly CodingSessionRecord[]>;
  readonly events: (ref: string) => Promise<readonly CodingStepEvent[]>;
  readonly inWorktree: InWorktree;
  /** The user's name. Undefined if it isn't known. */
  readonly engineer?: string | undefined;
}

/**
 * Returns what the agents that work for this user see of the coding sessions, which is only the user's
 * own.
 */
export function createCodingSessionReader(
  sources: CodingSessionSources,
  userId: UserId,
): CodingSessionReader {
  return {
    async read({ ticketKey: query = '' }) {
      // The swapped arguments put the latest update first. Both the shortened list and the search
      // depend on this order: if several sessions match a query, the most recently updated one is
      // described.
      const sessions = (await sources.sessions())
        .filter((session) => session.userId === userId)
        .toSorted((a, b) => compareTexts(b.updatedAt, a.updatedAt));
      return cut(await answer(sessions, query.trim(), sources), CODING_SESSION_TEXT_BUDGET);
    },
  };
}

async function answer(
  sessions: readonly CodingSessionRecord[],
  query: string,
  sources: CodingSessionSources,
): Promise<string> {
  // Comes before the query is looked at, so a search without any sessions gets this answer too.
  if (sessions.length === 0) return 'No coding sessions yet.';
  const list = [
    'Recent coding sessions:',
    ...sessions
      .slice(0, LISTED_SESSIONS)
      .map(
        (session) =>
          `- ${labelOf(session)} — ${stateOf(session, sources)}; ${branchLabel(session)}; updated ${toLocalISO(new Date(session.updatedAt))}`,
      ),
  ].join('\n');
  if (query === '') return list;
  const word = query.toLowerCase();
  // An exact ticket key wins over a title that contains the words, even if the session with that
  // title is newer. The search covers all the user's sessions, not just the ten in the list.
  const found =
    sessions.find(({ ticketKey }) => ticketKey?.toLowerCase() === word) ??
    sessions.find(({ title }) => title.toLowerCase().includes(word));
  if (!found) return `No coding session for "${query}".\n\n${list}`;
  return await describeSession(found, sources);
}

async function describeSession(
  session: CodingSessionRecord,
  sources: CodingSessionSources,
): Promise<string> {
  const { events, engineer = UNNAMED_ENGINEER } = sources;
  const steps = await events(session.ref);
  // Notes are messages too, so they are passed over here. Otherwise a note about the session could
  // be shown as Kelvo's last words.
  const message = steps.filter((step) => step.type === 'message').findLast((step) => !step.isNote);
  const questions = steps.filter((step) => step.type === 'question').slice(-SHOWN_QUESTIONS);
  const place =
    session.target === 'scratch'
      ? `the new project ${session.worktreePath}`
      : `${session.repoPath} (worktree ${session.worktreePath})`;
  // The order matters because the final cut takes from the end: state and cost come first, and the
  // git output is lost first.
  return [
    labelOf(session),
    `State: ${stateOf(session, sources)}. ${session.detachedAt ? 'On no branch' : `Branch ${session.branch}`} in ${place}. Spent $${session.costUsd.toFixed(2)}.`,
    message
      ? `Kelvo's last message:\n${cut(message.text, MESSAGE_BUDGET)}`
      : 'Kelvo has no message yet for this session.',
    ...(questions.length > 0
      ? [
          [
            `Questions it asked ${engineer}:`,
            ...questions.map(({ question, answer: words }) => `- ${question} → ${words}`),
          ].join('\n'),
        ]
      : []),
    ...(session.baseSha ? await describeChanges(session, session.baseSha, sources) : []),
  ].join('\n\n');
}

async function describeChanges(
  { target, repoPath, worktreePath, branch, detachedAt }: CodingSessionRecord,
  baseSha: string,
  { inWorktree, engineer = UNNAMED_ENGINEER }: CodingSessionSources,
): Promise<string[]> {
  const folder = target === 'scratch' ? worktreePath : (repoPath ?? worktreePath);
  // On no branch, the detached commit ends the range, since the branch wouldn't include the
  // commits made after leaving it. Uncommitted changes are in neither the log nor the stat.
  const range = `${baseSha}..${detachedAt ?? branch}`;
  // The arguments reach the script as "$@", so the shell doesn't split or interpret them. A
  // rejection becomes undefined, which is kept apart from empty output: "unavailable" isn't "(none
  // yet)".
  const git = async (...args: string[]): Promise<string | undefined> => {
    // The repository has the branch even if the worktree is gone.
    const output = existsSync(worktreePath)
      ? inWorktree(worktreePath, 'git "$@"', { args })
      : runSafeGit(folder, args);
    return await output.catch(() => undefined);
  };
  // The final `--` keeps git from taking the range for a path. The two `--no-` options after
  // `--no-color` keep the diff from starting programs that the repository's settings name.
  const [commits, stat] = await Promise.all([
    git('log', '--no-color', '--oneline', `-${SHOWN_COMMITS}`, range, '--'),
    git('diff', '--no-color', '--no-ext-diff', '--no-textconv', '--stat', range, '--'),
  ]);
  const files = stat?.split('\n').filter((line) => line.trim() !== '') ?? [];
  // Counts lines, not files, since the stat ends with a summary line. With 45 files there are 46
  // lines: 30 are shown, then "… 16 more lines".
  const more = files.length - SHOWN_FILES;
  const shown = [...files.slice(0, SHOWN_FILES), ...(more > 0 ? [`… ${more} more lines`] : [])];
  return [
    commits === undefined ? 'Commits: unavailable.' : `Commits:\n${commits.trim() || '(none yet)'}`,
    stat === undefined
      ? 'Files changed: unavailable.'
      : `Files changed:\n${shown.join('\n') || '(none)'}`,
    `The full diff is for ${engineer}'s desk: git -C ${folder} diff ${range}`,
  ];
}

const labelOf = ({ ticketKey, title }: CodingSessionRecord) =>
  ticketKey ? `${ticketKey}: ${title}` : title;

/**
 * A state that has no label is shown as it is stored.
 */
const stateOf = (
  { state }: CodingSessionRecord,
  { engineer = UNNAMED_ENGINEER }: CodingSessionSources,
): string => stateLabels(engineer)[state] ?? state;

const CUT = '… [truncated]';

/**
 * The mark counts towards the limit. It is 13 long, so for a limit of 2,500 the text is cut to
 * 2,487 first; a text of exactly 2,500 stays whole.
 */
const cut = (text: string, max: number) =>
  text.length > max ? `${cutText(text, max - CUT.length)}${CUT}` : text;
