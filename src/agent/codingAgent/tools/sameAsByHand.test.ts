/** Whatever the coding agent and the engineer do one after the other ends as if one person had done it by hand. */
import { mkdtempSync } from 'node:fs';
import { join } from 'node:path';

import { expect, inject, test } from 'vitest';

import { makeUnguardedSandbox } from '../../../../standins/sandbox/unguardedSandbox.ts';
import { resultText, shortToolName } from '../../../core/tools/toolTypes.ts';
import { childEnvironment } from '../../../shared/childEnvironment.ts';
import { runProgram } from '../../../shared/runProgram.ts';
import { testRepositories } from '../../../shared/testRepository.ts';
import { type CodingTools, createCodingTools } from './codingTools.ts';

/**
 * What somebody does in the worktree, in shell. The agent's other tools are commands here. The engineer
 * acts between two of its calls, or if they are `asked`, while the question is open. Their own checkout is
 * `../shop`. The first run begins with the agent's first step.
 */
type Step = `${'agent' | 'engineer' | 'asked'}: ${string}` | 'next run';

/**
 * Removes the linked worktree's .git file and its .gitignore as well, then makes the folder a
 * repository of its own. The name and email are set again because the shop's configuration no
 * longer applies, and the empty commit gives HEAD something to point at.
 */
const NEW_PROJECT = `rm -r * .git*; git init -q -b main
  git config user.name Kelvo; git config user.email kelvo@localhost
  git commit -q --allow-empty -m Start`;

/** Each takes a few seconds, so they are long and few. */
const SEQUENCES: Readonly<Record<string, readonly Step[]>> = {
  'each stages and commits only their own work': [
    'engineer: echo private > notes.txt',
    'agent: echo new > new.ts; echo half-done >> a.ts',
    'asked: git reset -q --hard',
    'agent: ls; cat a.ts; echo half-done >> a.ts',
    'engineer: echo more >> README.md; git add README.md; git commit -qm Docs; echo more >> b.ts',
    'agent: git status --short; git add new.ts; git commit -qm New',
    'engineer: git add b.ts; echo 3 > b.ts; git status --short',
    'agent: echo 2 > a.ts; git add a.ts; echo 3 > a.ts; git rm -q --cached README.md',
    'agent: git commit -qm Both',
  ],
  'the agent commits everything, and the engineer takes it apart': [
    'engineer: echo mine > notes.txt',
    'agent: edit_file a.ts one eins',
    'agent: commit Everything',
    'engineer: git reset -q HEAD~1',
    'agent: git add .; git commit -qm Again; git rm -q --cached notes.txt; git commit -q --amend -m Fix',
    'agent: echo 4 >> a.ts; rm b.ts; echo new > new.ts',
    'engineer: git checkout -q b.ts; rm new.ts',
    'agent: ls; git commit -qam More',
  ],
  'a new project’s first commit ignores the engineer’s .env': [
    `engineer: ${NEW_PROJECT}`,
    'agent: echo 1 > index.js',
    'asked: echo KEY=1 > .env',
    'agent: echo .env > .gitignore; git add .; git commit -qm First',
  ],
  'what the engineer commits, amends and deletes elsewhere': [
    'agent: git tag; echo 3 >> a.ts; git commit -qam Fix; git tag v2; git tag -a -m Notes v3',
    'engineer: cd ../shop; echo 1 > c.ts; git add .; git commit -qm Later; git tag v4',
    'agent: git merge -q -m Merged main; ls; git tag',
    'engineer: git branch -D topic; git tag -d v1 v2; git commit -q --amend -m Amended',
    'engineer: git reflog expire --expire=now --all; git gc -q --prune=now',
    'agent: git tag; git log --topo-order --format=%s; echo 4 >> a.ts; git commit -qam More',
  ],
  'the next run goes on with what is staged, also on no branch': [
    'agent: echo 3 >> a.ts; git add a.ts; echo 3 >> b.ts; echo new > new.ts; git tag v2',
    'next run',
    'engineer: git tag -d v2; git branch -D topic',
    'agent: git status --short; git commit -qm Fix; git tag',
    'engineer: git checkout -q --detach',
    'agent: git commit -qam More',
    'next run',
    'agent: echo 4 >> a.ts; git commit -qam Last',
  ],
  'the engineer finishes the agent’s merge and rebase': [
    'agent: echo 3 > a.ts; git commit -qam Fix; git merge -q topic',
    'engineer: git status; echo both > a.ts; git commit -qam Merged; git branch merged',
    'agent: git status; git reset -q --hard HEAD~1; git rebase -q topic > /dev/null 2>&1',
    'engineer: echo both > a.ts; git add .; GIT_EDITOR=true git rebase --continue',
    'agent: git status',
  ],
  'names, modes, links, folders and repositories': [
    'agent: git mv a.ts "a b.ts"; chmod +x b.ts; ln -s b.ts link; rm README.md',
    'agent: mkdir README.md; echo 1 > README.md/blåbær',
    'engineer: git status --short',
    'engineer: git add .; git commit -qm Moved; rm -r link README.md; echo 1 > link; ln -s /dev README.md',
    'agent: git status --short; cat link; readlink README.md; git init -q app; echo 1 > app/index.js',
    'engineer: cat app/index.js',
  ],
};

test.concurrent.each(Object.entries(SEQUENCES))('%s', async (_name, steps) => {
  const folder = mkdtempSync(join(inject('buildFolder'), 'same-'));
  // Looks twice: through the agent's shell while its run is open, then directly once that run has
  // been disposed of. Something that only ending the run changes therefore makes the test fail
  // too.
  const look = [`agent: ${LOOK}`, 'next run', `engineer: ${LOOK}`] as const;
  // The function's name becomes the folder's name, so the two takes work on separate repositories
  // and can run side by side.
  const [byAgent, byHand] = await Promise.all(
    [takeWithAgent, takeByHand].map((take) => take(join(folder, take.name), [...steps, ...look])),
  );
  // Both lists hold one entry for each step except "next run", which adds nothing on either side,
  // so entries at the same index belong to the same step.
  expect(byAgent).toEqual(byHand);
});

/** Prints everything that one can see in a worktree. */
const LOOK = `
  git status --short --branch
  git diff --cached
  git log --topo-order --format='%s (%an)' --name-status
  git for-each-ref --format='%(refname) %(objecttype) %(contents:subject)' refs/heads refs/tags
  git stash list
  grep -r --exclude-dir=.git --exclude=.git '' . | sort`;

/** Takes the steps with the agent's tools. Returns what they print. */
async function takeWithAgent(folder: string, steps: readonly Step[]): Promise<string[]> {
  const worktree = await newWorktree(folder);
  const sandboxExec = await makeUnguardedSandbox(folder);
  const printed: string[] = [];
  let tools: CodingTools | undefined;

  // Serves both as a step of its own and as the answer to a question. The empty return value is
  // that answer; the command's output goes to `printed` only.
  async function engineer(command: string): Promise<string> {
    printed.push(await runByHand(worktree, command));
    return '';
  }

  async function agent(name: string, args: Readonly<Record<string, string>>): Promise<string> {
    // The first agent step of a run creates the tools. What the engineer does between "next run"
    // and that step, such as deleting tag v2 and branch topic, therefore happens while no tools
    // exist.
    tools ??= await createCodingTools({
      worktree,
      sandboxExec,
      outputBudgetChars: 100_000,
      async answer({ question }) {
        // Lets work that earlier calls have deferred finish before the engineer's command touches
        // the same files.
        await tools?.settled();
        return await engineer(question);
      },
    });
    const tool = tools.tools.find((each) => shortToolName(each.name) === name)!;
    const result = await tool.execute(args);
    // The shell tool returns its result before the changes have been recorded. Without this wait,
    // the engineer's next step could change files while they are still being read, and be recorded
    // as the agent's work.
    await tools.settled();
    return resultText({ content: result.content.slice(0, 1) });
  }

  for (const step of steps) {
    const [who, command] = partsOf(step, worktree);
    // "edit_file a.ts one eins" gives path a.ts, old_string one and new_string eins. An argument
    // can't contain a space, since the words are split there. A first word without an entry in
    // TOOLS, such as git, sends the whole command to the shell.
    const [name = '', ...words] = command.split(' ');
    const args = TOOLS[name]?.map((arg, at) => [arg, words[at]!]);
    if (who === 'next run') {
      await tools?.dispose();
      tools = undefined;
    } else if (who === 'engineer') {
      await engineer(command);
    } else if (who === 'asked') {
      // Nothing is pushed here: the answer callback runs the command through `engineer`, which
      // adds the output itself.
      await agent('ask_zarn', { question: command });
    } else if (args) {
      const text = await agent(name, Object.fromEntries(args));
      // By hand, the tools that write are shell functions that print nothing when they succeed, so
      // their entry is the bare exit line. The tool's own message is left out, as the shell
      // version has none.
      printed.push(name === 'read_file' ? `exit 0\n${text}` : 'exit 0\n');
    } else {
      printed.push(plain(await agent('bash', { command })));
    }
  }
  return printed;
}

/** Does the same without the agent. */
async function takeByHand(folder: string, steps: readonly Step[]): Promise<string[]> {
  const worktree = await newWorktree(folder);
  const printed: string[] = [];
  for (const step of steps) {
    const [who, command] = partsOf(step, worktree);
    // Who acts makes no difference here: every command runs in the same plain shell, one after the
    // other.
    if (who !== 'next run') printed.push(await runByHand(worktree, command));
  }
  return printed;
}

function partsOf(step: Step, worktree: string): [who: string, command: string] {
  // Splits at the first ": " only, because the group takes all the rest, line breaks included.
  // "agent: git status" gives agent and git status, while "next run" has no colon and gets an
  // empty command.
  const [who = '', command = ''] = step.split(/: ([^]*)/);
  return [who, command.replace('$WORKTREE', worktree)];
}

/** The arguments of the agent's other tools. */
const TOOLS: Readonly<Record<string, readonly string[]>> = {
  read_file: ['path'],
  write_file: ['path', 'content'],
  edit_file: ['path', 'old_string', 'new_string'],
  commit: ['message'],
};

/** The same tools by hand. */
const TOOLS_BY_HAND = `
  read_file() { cat "$1" 2> /dev/null || printf 'No such file: %s' "$1"; }
  write_file() { mkdir -p "$(dirname "$1")"; printf %s "$2" > "$1"; }
  edit_file() { text=$(cat "$1"); printf '%s\\n' "\${text/$2/$3}" > "$1"; }
  commit() { git add -A; git commit -qm "$1"; }`;

async function runByHand(worktree: string, command: string): Promise<string> {
  // The functions come first so that steps such as edit_file work as commands. Errors are joined
  // to standard output, since only that is read, and LC_ALL=C fixes the order that `sort` uses and
  // the language of messages.
  const { code, stdout } = await runProgram(
    'bash',
    ['-c', `${TOOLS_BY_HAND}\nexec 2>&1\n${command}`],
    { cwd: worktree, env: childEnvironment(process.env, { LC_ALL: 'C' }), timeoutMs: 60_000 },
  );
  return plain(`exit ${code}\n${stdout}`);
}

/** Leaves out what differs between any two repositories. */
const plain = (text: string) =>
  text.replaceAll(/\b[0-9a-f]{7,40}\b/g, 'COMMIT').replaceAll(/\/\S+(?=\/shop\b)/g, '');

/**
 * The topic branch turns the second line of a.ts from "two" into "2", while main stays at First.
 * Overwriting a.ts with "3" therefore conflicts when topic is merged or rebased onto, which one
 * sequence relies on.
 */
const newRepository = testRepositories(async ({ git, commit }) => {
  await git('config', 'user.name', 'Åse Berg');
  await git('config', 'user.email', 'aase@example.com');
  const files = { 'a.ts': 'one\ntwo\n', 'b.ts': '1\n', 'README.md': 'Shop\n' };
  await commit('First', { ...files, '.gitignore': '.env\n.vscode/\n' });
  await git('tag', 'v1');
  await git('checkout', '-q', '-b', 'topic');
  await commit('Topic', { 'a.ts': 'one\n2\n' });
  await git('checkout', '-q', 'main');
});

/**
 * Puts the engineer's checkout and the agent's worktree side by side, so that ../shop works from
 * the worktree. `plain` cuts the part of a path in front of /shop, so it depends on this folder
 * name.
 */
async function newWorktree(folder: string): Promise<string> {
  const { git } = await newRepository(join(folder, 'shop'));
  await git('worktree', 'add', '-q', '-b', 'kelvo/fix', '../fix');
  return join(folder, 'fix');
}
