import { existsSync } from 'node:fs';
import { realpath } from 'node:fs/promises';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';

import { runProgram } from '../../../shared/runProgram.ts';
import { shellWord } from '../../../shared/shellWord.ts';
import type { ToolResult } from '../../../shared/toolResult.ts';
import { worktreeGitDir } from '../copy/gitFolders.ts';
import { removeGitLinks } from '../copy/gitLinks.ts';
import { type HeldWorktree, holdWorktree, withRunRepository } from '../copy/heldWorktree.ts';
import { movedFolder } from '../copy/movedFiles.ts';
import { readGitSettings } from '../copy/oldGitSettings.ts';
import { findHiddenSettings, removePlantedHooks } from '../copy/plantedFiles.ts';
import { createCommitSharer, type GitFolders } from '../copy/runRepository.ts';
import type { CodingApproval, CodingQuestion } from '../record/codingRun.ts';
import type { CodingStep, CodingStepEvent, DiffStep } from '../record/codingStep.ts';
import { UNNAMED_ENGINEER } from '../record/engineerName.ts';
import { type CommandFolders, makeCommandFolders } from '../sandbox/commandFolders.ts';
import { folderVariables, prepareHome, searchedFiles } from '../sandbox/commandHome.ts';
import { SANDBOX_EXEC, sandboxEnv, sandboxProfile } from '../sandbox/sandbox.ts';
import type { FileDiff } from './readDiff.ts';
import { createSnapshots, type Snapshots } from './snapshots.ts';
import { createToolQueue, type ToolQueue } from './toolQueue.ts';

export interface CodingToolOptions {
  /** An existing folder. */
  readonly worktree: string;
  /** The engineer's name. Undefined if it isn't known. */
  readonly engineer?: string | undefined;
  /** The number of the session's last step. */
  readonly startSeq?: number;
  /** Called for each step as it is recorded. */
  readonly onEvent?: (event: CodingStepEvent) => void;
  /** Ends everything that is running, and lets nothing else start. */
  readonly signal?: AbortSignal;
  readonly sandboxExec?: string;
  /** Folders that no command may read, such as the program's own data. */
  readonly hidden?: readonly string[];
  readonly shellPath?: string | undefined;
  /** Asks the engineer. If missing, the agent uses its own judgement, and no command is approved. */
  readonly answer?: (question: CodingQuestion) => Promise<string>;
  readonly approve?: (approval: CodingApproval) => Promise<boolean>;
  /** The longest output of a command, in characters. A file may be four times as long. */
  readonly outputBudgetChars?: number;
  readonly bashTimeoutMs?: number;
  /** How many lines of a changed file its step keeps. */
  readonly diffBlockLineBudget?: number;
}

/** The engineer's caches may hold hundreds of thousands of files. */
const PREPARE_MS = 10 * 60_000;

export const AWAY_ANSWER =
  'The engineer is away and did not answer; proceed with your best judgement and state what you assumed.';

/** What the tools of one run share. */
export interface Workbench extends Required<Omit<CodingToolOptions, 'shellPath' | 'engineer'>> {
  /** The engineer's name in prompts and messages. */
  readonly engineer: string;
  readonly shellPath: string | undefined;
  /** The worktree's path without links. */
  readonly root: string;
  readonly profile: string;
  /** The start of a command line that runs a shell command in the sandbox. Undefined without one. */
  readonly sandbox: string | undefined;
  readonly commands: CommandFolders;
  /** Resolves once the commands' folders are ready. */
  readonly isPrepared: Promise<unknown>;
  readonly snapshots: Snapshots;
  readonly queue: ToolQueue;
  readonly events: readonly CodingStepEvent[];
  /** These two have to be called after each command. */
  readonly removeGitLinks: () => Promise<string[]>;
  readonly removePlantedHooks: () => Promise<void>;
  /** Returns what the agent has to know about files that it may have written and that won't stay. */
  readonly settingsNote: (paths: readonly string[]) => Promise<string>;
  record(step: CodingStep): void;
  /** Records each file that has changed since the last call. */
  recordChanges(source: DiffStep['source']): Promise<void>;
  /** Has to be called after anything that may have committed. */
  readonly shareCommits: () => Promise<void>;
  readonly held: HeldWorktree;
  /** Leaves the worktree as the engineer knows it, with the run's commits. */
  dispose(): Promise<void>;
}

/** Rejects if the folder doesn't exist. */
export async function createWorkbench(options: CodingToolOptions): Promise<Workbench> {
  const root = await realpath(options.worktree).catch(() => {
    throw new Error(`The worktree ${options.worktree} is missing.`);
  });
  return await withRunRepository(root, (folders) => equip(root, folders, options));
}

async function equip(
  root: string,
  { gitCommonDir, borrowed, submodules = [] }: GitFolders,
  options: CodingToolOptions,
): Promise<Workbench> {
  const { hidden = [] } = options;
  const home = await resolveLinks(homedir());
  const gitDirs = [gitCommonDir ?? join(root, '.git'), ...submodules.map(({ gitDir }) => gitDir)];
  const removeLinks = async () => (await Promise.all(gitDirs.map(removeGitLinks))).flat();
  // A killed program may have left some.
  await removeLinks();
  /** The engineer's git folder for the worktree. */
  const gitDir = gitCommonDir && borrowed ? worktreeGitDir(gitCommonDir) : gitCommonDir;
  const [commands, settings] = await Promise.all([
    makeCommandFolders(home, borrowed ?? root),
    readGitSettings(root, home, gitDir, borrowed),
  ]);
  const named = [...settings.files, ...(await searchedFiles(home))];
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

  const queue = createToolQueue(signal);
  const held = holdWorktree(root, queue, (text) => record({ type: 'message', text }));
  const shareCommits = createCommitSharer(root);
  const { answer, approve, engineer = UNNAMED_ENGINEER } = options;

  const profile = sandboxProfile({
    worktree: root,
    gitCommonDir,
    borrowed,
    submodules,
    named,
    hidden: await Promise.all(hidden.map(resolveLinks)),
    commands,
    systemTmp: await realpath(tmpdir()),
  });
  const { sandboxExec = SANDBOX_EXEC } = options;
  const variables = Object.entries(folderVariables(commands)).map((pair) => pair.join('='));
  // Runs while the model thinks about its first step.
  const script = prepareHome(home, named);
  const isPrepared = runProgram(sandboxExec, ['-p', profile, '/bin/bash', '-c', script], {
    cwd: root,
    env: { ...sandboxEnv(process.env, undefined, commands), ENGINEERS_HOME: home },
    input: settings.config,
    timeoutMs: PREPARE_MS,
    signal,
    graceMs: 0,
    endsWithUs: true,
  });

  return {
    onEvent: () => undefined,
    outputBudgetChars: 8_000,
    bashTimeoutMs: 120_000,
    ...options,
    answer: async (question) =>
      answer ? await held.askInParallel(() => answer(question)) : AWAY_ANSWER,
    approve: async (approval) =>
      approve !== undefined && (await held.askInTurn(() => approve(approval))),
    engineer,
    sandboxExec,
    hidden,
    shellPath: options.shellPath,
    startSeq,
    signal,
    diffBlockLineBudget: maxLines,
    root,
    profile,
    sandbox: existsSync(sandboxExec)
      ? ['env', ...variables, sandboxExec, '-p', profile, '/bin/bash', '-c']
          .map(shellWord)
          .join(' ')
      : undefined,
    commands,
    isPrepared,
    snapshots,
    removeGitLinks: removeLinks,
    queue,
    events,
    record,
    recordChanges: (source) =>
      snapshots.reportChanges((diff) =>
        record({ type: 'diff_block', source, ...diffFields(diff) }),
      ),
    async settingsNote(paths) {
      const files = gitDir === undefined ? [] : await findHiddenSettings(root, gitDir, paths);
      if (files.length === 0) return '';
      return `\nGit ignores these files, but other programs would obey them: ${files.join(', ')}. Kelvo moves them to ${movedFolder(root)} when ${engineer} gets the worktree. Say that they are there.`;
    },
    async removePlantedHooks() {
      if (gitCommonDir === undefined || gitDir === undefined) return;
      await removePlantedHooks(root, gitDir, gitCommonDir).finally(held.reportMoved);
    },
    shareCommits: () => shareCommits().then(held.reportUndone),
    held,
    async dispose() {
      await isPrepared;
      await snapshots.dispose();
      await held.close();
    },
  };
}

/** Returns the path without links, or unchanged if nothing is there. */
const resolveLinks = (path: string): Promise<string> => realpath(path).catch(() => path);

/** Returns a refusal, which the model reads in place of a result. */
export const refusal = (text: string): ToolResult => ({ ok: false, text });

const LOCKFILE =
  /(?:^|\/)(?:package-lock\.json|npm-shrinkwrap\.json|yarn\.lock|pnpm-lock\.yaml|Cargo\.lock|Gemfile\.lock|poetry\.lock|composer\.lock)$/;

function diffFields({ file, added, deleted, lines, moreLines }: FileDiff) {
  // Nobody reads what a package manager writes.
  if (LOCKFILE.test(file)) return { file, summary: `${file} +${added} −${deleted}` };
  return { file, patch: lines.join('\n'), ...(moreLines > 0 && { truncatedLines: moreLines }) };
}
