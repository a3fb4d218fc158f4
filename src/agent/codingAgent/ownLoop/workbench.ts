import { readdir, readFile, realpath } from 'node:fs/promises';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';

import type { ToolResult } from '../../../shared/toolResult.ts';
import type { CodingApproval, CodingQuestion } from '../codingRun.ts';
import type { CodingStep, CodingStepEvent, DiffStep } from '../codingStep.ts';
import { runSafeGit } from '../safeGit.ts';
import { guardGitFiles } from './gitLinks.ts';
import type { FileDiff } from './readDiff.ts';
import { SANDBOX_EXEC, sandboxProfile, temporaryRoots } from './sandbox.ts';
import { createSnapshots, snapshotFolder, type Snapshots } from './snapshots.ts';
import { createToolQueue, type ToolQueue } from './toolQueue.ts';

export interface CodingToolOptions {
  /** An existing folder. */
  readonly worktree: string;
  /** The number of the session's last step. */
  readonly startSeq?: number;
  /** Told each step as it is recorded. */
  readonly onEvent?: (event: CodingStepEvent) => void;
  /** Ends whatever runs and lets nothing start. */
  readonly signal?: AbortSignal;
  readonly sandboxExec?: string;
  /** Folders that no command may read, such as the program's own data. */
  readonly hidden?: readonly string[];
  readonly shellPath?: string | undefined;
  /** The engineer; without one, the agent goes by its own judgement and no command is approved. */
  readonly answer?: (question: CodingQuestion) => Promise<string>;
  readonly approve?: (approval: CodingApproval) => Promise<boolean>;
  /** What a command's output may be, in characters; a file may be four times as long. */
  readonly outputBudgetChars?: number;
  readonly bashTimeoutMs?: number;
  /** Lines of a changed file that its step keeps. */
  readonly diffBlockLineBudget?: number;
}

export const AWAY_ANSWER =
  'Zarn is away and did not answer; proceed with your best judgement and state what you assumed.';

/** What the tools of one run share. */
export interface Workbench extends Required<Omit<CodingToolOptions, 'shellPath'>> {
  readonly shellPath: string | undefined;
  /** The worktree without links in its path. */
  readonly root: string;
  readonly profile: string;
  readonly snapshots: Snapshots;
  readonly queue: ToolQueue;
  readonly events: readonly CodingStepEvent[];
  /** Call it after each command. */
  readonly removeGitLinks: () => Promise<string[]>;
  record(step: CodingStep): void;
  /** Records each file that changed since it was last looked at. */
  recordChanges(source: DiffStep['source']): Promise<void>;
}

/** Rejects when there is no such folder. */
export async function createWorkbench(options: CodingToolOptions): Promise<Workbench> {
  const { hidden = [] } = options;
  const root = await realpath(options.worktree).catch(() => {
    throw new Error(`The worktree ${options.worktree} is missing.`);
  });
  const gitCommonDir = await gitFolder(root, '--git-common-dir');
  const signal = options.signal ?? new AbortController().signal;
  const maxLines = options.diffBlockLineBudget ?? 40;
  const snapshots = await createSnapshots({ root, gitCommonDir, maxLines, signal });
  const events: CodingStepEvent[] = [];
  const startSeq = options.startSeq ?? 0;

  function record(step: CodingStep): void {
    const event = { ...step, seq: startSeq + events.length + 1, at: new Date().toISOString() };
    events.push(event);
    options.onEvent?.(event);
  }

  return {
    onEvent: () => undefined,
    sandboxExec: SANDBOX_EXEC,
    answer: () => Promise.resolve(AWAY_ANSWER),
    approve: () => Promise.resolve(false),
    outputBudgetChars: 8_000,
    bashTimeoutMs: 120_000,
    ...options,
    hidden,
    shellPath: options.shellPath,
    startSeq,
    signal,
    diffBlockLineBudget: maxLines,
    root,
    profile: sandboxProfile({
      worktree: root,
      gitCommonDir,
      readOnly: [...(await otherCheckouts(root, gitCommonDir)), snapshotFolder()],
      home: await whereItLies(homedir()),
      hidden: await Promise.all(hidden.map(whereItLies)),
      tmpRoots: temporaryRoots(await realpath(tmpdir())),
    }),
    snapshots,
    removeGitLinks: await guardGitFiles(root, gitCommonDir ?? join(root, '.git')),
    queue: createToolQueue(signal),
    events,
    record,
    recordChanges: (source) =>
      snapshots.tellChanges((diff) => record({ type: 'diff_block', source, ...toldDiff(diff) })),
  };
}

/** The path without links in it; as it is while nothing is there. */
const whereItLies = (path: string): Promise<string> => realpath(path).catch(() => path);

/** What the model is told in place of a result. */
export const refusal = (text: string): ToolResult => ({ ok: false, text });

/** None while the folder is no repository. */
async function gitFolder(
  root: string,
  which: '--git-dir' | '--git-common-dir',
): Promise<string | undefined> {
  try {
    const args = ['rev-parse', '--path-format=absolute', which];
    return await realpath((await runSafeGit(root, args)).replace(/\n$/, ''));
  } catch {
    return undefined;
  }
}

/** What git keeps of the repository's other checkouts: a command must not switch or reset the engineer's. */
async function otherCheckouts(root: string, gitCommonDir = ''): Promise<string[]> {
  const worktrees = join(gitCommonDir, 'worktrees');
  const names = await readdir(worktrees).catch(() => []);
  const own = await gitFolder(root, '--git-dir');
  const others = [gitCommonDir, ...names.map((name) => join(worktrees, name))].filter(
    (folder) => folder && folder !== own,
  );
  const files = others.map(async (folder) => {
    const head = await readFile(join(folder, 'HEAD'), 'utf8').catch(() => '');
    const [, branch] = /^ref: (refs\/.+)/.exec(head) ?? [];
    const checkedOut = branch ? [join(gitCommonDir, branch)] : [];
    return [join(folder, 'HEAD'), join(folder, 'index'), ...checkedOut];
  });
  // One stash serves all checkouts: `git stash pop` after one that had nothing to save takes the engineer's.
  const stash =
    own === gitCommonDir
      ? []
      : ['refs/stash', 'logs/refs/stash'].map((path) => join(gitCommonDir, path));
  return [...(await Promise.all(files)).flat(), ...stash];
}

const LOCKFILE =
  /(?:^|\/)(?:package-lock\.json|npm-shrinkwrap\.json|yarn\.lock|pnpm-lock\.yaml|Cargo\.lock|Gemfile\.lock|poetry\.lock|composer\.lock)$/;

function toldDiff({ file, added, deleted, lines, moreLines }: FileDiff) {
  // Nobody reads what a package manager writes.
  if (LOCKFILE.test(file)) return { file, summary: `${file} +${added} −${deleted}` };
  return { file, patch: lines.join('\n'), ...(moreLines > 0 && { truncatedLines: moreLines }) };
}
