/*
 * Has the coding agent work through chosen tickets in a local repository and saves what came of
 * each one. The run first checks flags, repository, sandbox and key, so that a bad setup stops it
 * before an output folder exists or a model is paid. It then hands the checks, a budgeted client
 * and the context tools to runEval, which reports back through onResult. That callback fills the
 * shared results list, from which come the saved report, the closing table and the decision
 * whether the run failed.
 */
import { existsSync, mkdirSync, readdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';

import { sandboxProgram } from '../../agent/codingAgent/sandbox/profile.ts';
import { codingContextTools } from '../../agent/codingAgent/tools/contextTools.ts';
import type { MeetingsDeps } from '../../core/meetings/archive.ts';
import { createGoogleClient } from '../../core/providers/google/client.ts';
import { MODEL_REGISTRY, type ModelRole, resolveRoleModel } from '../../models/roleModels.ts';
import { envNumber } from '../../shared/env.ts';
import { asUserId } from '../../shared/ids.ts';
import { writeJsonFile } from '../../shared/jsonFile.ts';
import { replaceFile } from '../../shared/settingsFile.ts';
import {
  type PromptVariant,
  runEval,
  type TicketResult,
  timeStamp,
} from '../codingEval/codingAgentEval.ts';
import { formatTable } from '../codingEval/codingEvalTable.ts';
import { createFakeModel } from '../codingEval/fakeModel.ts';
import { findSeededMemory } from '../codingEval/seededMemory.ts';
import { TEST_WORLD_CHECKS } from '../codingEval/ticketChecks.ts';
import { createAbConnectors, createAbKeyStore } from '../sources/liveSources.ts';
import { snapshotMemory } from '../sources/memoryCopy.ts';
import { openBudget } from '../toolkit/budget.ts';
import { readList, readNumber, runCommand } from '../toolkit/commandLine.ts';
import { newReportFile } from '../toolkit/reportFile.ts';
import { googleKey } from '../toolkit/toolKeys.ts';

/**
 * Taken from the checks, so a ticket can only be asked for if something can judge it.
 */
const KEYS = TEST_WORLD_CHECKS.map(({ key }) => key);
const VARIANTS: readonly PromptVariant[] = ['base', 'ask-early'];
/**
 * Two minutes for the test command. The sandbox program is added in run, once its path is known.
 */
const TESTS = { command: 'npm test', timeoutMs: 120_000 };

await runCommand({
  path: import.meta.filename,
  about: `Does the coding agent solve small tickets? It does each one on its own branch, and is judged by the
files and the tests, not by what it says. Needs a Google key in GOOGLE_API_KEY, and the work tools'
credentials in KELVO_AB_CREDS_FILE (for the stand-ins: standins/testWorld/workTools.json).
standins/testWorld/writeTestWorld.ts writes the repository and the meetings.`,
  flags: {
    tickets: { value: 'KEYS', help: `the tickets, separated by commas (${KEYS.join(',')})` },
    'total-cap': { value: 'DOLLARS', isNumber: true, help: 'maximum total cost (10)' },
    'per-ticket-cap': { value: 'DOLLARS', isNumber: true, help: 'maximum cost per ticket (3.5)' },
    repo: { value: 'FOLDER', help: 'the storefront’s repository (~/Kelvo/test-world/storefront)' },
    role: { value: 'ROLE', help: 'the role whose model does the work (conversationAnswer)' },
    'max-turns': { value: 'NUMBER', isNumber: true, help: 'maximum turns per ticket (40)' },
    'prompt-variant': { value: 'NAME', help: `${VARIANTS.join(' or ')} (base)` },
    out: { value: 'FOLDER', help: 'folder for all results (~/Kelvo/coding-agent-eval/…)' },
    user: { value: 'ID', help: 'whose meetings it can read (the test world’s)' },
    'user-name': { value: 'NAME', help: 'the engineer’s name in them (Zarn Brenlow)' },
    fake: { help: 'test the setup without a model' },
  },
  failure: '[coding-agent eval] failed:',
  async run({ fake, user, role = 'conversationAnswer', ...more }) {
    // The default list is joined with commas, so it takes the same path as a typed one. Upper case
    // lets keys be typed in lower case.
    const asked = readList(more.tickets ?? KEYS.join()).map((key) => key.toUpperCase());
    // The tickets keep the order of TEST_WORLD_CHECKS, whatever order they were asked in.
    const checks = TEST_WORLD_CHECKS.filter(({ key }) => asked.includes(key));
    // The counts differ for an unknown key, and also for a key that stands twice in the list: two
    // asked, but one check found.
    if (checks.length !== asked.length || asked.length === 0) {
      throw new Error(`Unknown ticket(s): ${asked.join(',')} — known: ${KEYS.join(',')}`);
    }
    // Searching the list, instead of casting the text, gives a value of type PromptVariant, or
    // undefined for an unknown name.
    const promptVariant = VARIANTS.find((name) => name === (more['prompt-variant'] ?? 'base'));
    if (!promptVariant) throw new Error(`--prompt-variant must be ${VARIANTS.join(' or ')}`);
    // Own keys only, so an inherited name such as toString isn't taken for a role. The cast to
    // ModelRole further down relies on this check.
    if (!Object.hasOwn(MODEL_REGISTRY, role)) {
      throw new Error(`--role must be one of ${Object.keys(MODEL_REGISTRY).join(', ')}`);
    }
    // The defaults here replace a missing value only, so a cap of 0 isn't turned into 3.5 or 10.
    const perRunCapUsd = readNumber(more['per-ticket-cap']) ?? 3.5;
    const totalCapUsd = readNumber(more['total-cap']) ?? 10;
    const maxTurns = readNumber(more['max-turns']) ?? 40;
    if (maxTurns < 1) throw new Error('--max-turns must be 1 or more');
    const repoPath = expandHome(more.repo ?? '~/Kelvo/test-world/storefront');
    // In a linked worktree .git is a file, not a folder. This accepts both.
    if (!existsSync(join(repoPath, '.git'))) {
      throw new Error(`there is no repository at ${repoPath}: see --repo`);
    }
    const sandboxExec = sandboxProgram(false);
    if (!existsSync(sandboxExec)) {
      throw new Error(
        `the shell sandbox ${sandboxExec} is missing, so no command could run: set KELVO_SANDBOX_EXEC to another one`,
      );
    }
    const model = resolveRoleModel(role as ModelRole, process.env, 'google');
    const apiKey = googleKey();
    if (!fake && !apiKey) throw new Error('No Google key: export GOOGLE_API_KEY.');
    // The client handed to runEval comes from this budget, so the total limit and the running
    // total cover the tickets together. A live run without a key has already stopped above;
    // testing apiKey again is what lets the compiler treat it as present.
    const budget = openBudget({
      limitUsd: totalCapUsd,
      models: [model],
      client: fake || !apiKey ? createFakeModel() : createGoogleClient({ apiKey }),
    });

    const keyStore = createAbKeyStore(undefined);
    const connectors = createAbConnectors(keyStore);
    const memory = findSeededMemory(asUserId(user));
    // Stays undefined when no memory was found. The run then goes on without meetings.
    const snapshot = memory && (await snapshotMemory(memory));
    const out = expandHome(more.out ?? `~/Kelvo/coding-agent-eval/${timeStamp()}`);
    const scratchDir = join(out, 'worktrees');
    // A folder that exists but is empty is accepted. This must come before the folders are made,
    // since afterwards it would find the worktrees folder.
    if (existsSync(out) && readdirSync(out).length > 0) {
      throw new Error(`${out} isn't empty: an earlier run would be overwritten`);
    }
    // Makes missing parent folders too, and doesn't mind if the folder is there. Folders it makes
    // are open to their owner only.
    mkdirSync(out, { recursive: true, mode: 0o700 });
    // If two runs start at the same time, this fails for the second one.
    mkdirSync(scratchDir, { mode: 0o700 });
    console.log(
      [
        `coding-agent eval  ${fake ? 'FAKE model (no spend)' : `LIVE ${model} (role ${role})`}`,
        `tickets ${asked.join(', ')}  caps $${perRunCapUsd}/ticket, $${totalCapUsd} total`,
        `repo ${repoPath}`,
        `connectors configured: ${keyStore.configured().join(', ') || 'NONE — Jira/Confluence tools will report missing creds'}`,
        `meetings store: ${memory?.userId ?? 'NOT FOUND — meeting tools will report the store unavailable'}`,
        `out ${out}`,
      ].join('\n'),
    );

    // Gets one entry per reported ticket, and is read again after runEval for the table and the
    // final check.
    const results: TicketResult[] = [];
    const report = newReportFile(out, 'results');
    // Without meetings the tools are still made, from the connectors alone.
    const toolsOver = (meetings?: MeetingsDeps) => codingContextTools({ connectors, meetings });
    // The context tools are lent to a callback instead of being returned, so that a ticket's work
    // happens inside withCopy. The hard timeout is 15 × 60,000 = 900,000 ms, a quarter of an hour,
    // unless the environment sets another.
    await runEval({
      checks,
      repoPath,
      scratchDir,
      model,
      client: budget.client,
      // Each ticket gets a fresh copy, because the agent may leave notes.
      withContextTools: (work) =>
        snapshot
          ? snapshot.withCopy((copy) =>
              work(toolsOver({ ...copy, userName: more['user-name'] ?? 'Zarn Brenlow' })),
            )
          : work(toolsOver()),
      perRunCapUsd,
      maxTurns,
      hardTimeoutMs: envNumber(process.env, 'KELVO_GATHER_HARD_TIMEOUT_MS') ?? 15 * 60_000,
      promptVariant,
      tests: { ...TESTS, sandboxExec },
      // Saves a ticket as soon as its result arrives, so finished tickets stay on disk if a later
      // one breaks the run.
      async onResult(result) {
        const { key, costUsd, phoneView, finalText, error, events } = result;
        // Has to come before the report is written, which holds the whole list and not just the
        // new result.
        results.push(result);
        await writeJsonFile(join(out, `${key}.events.json`), events);
        await replaceFile(join(out, `${key}.phone.txt`), phoneView);
        await report.write({
          model,
          role,
          fake,
          totalCap: totalCapUsd,
          perTicketCap: perRunCapUsd,
          results,
        });
        console.log(
          [
            `\n── ${key}  ($${costUsd.toFixed(3)}, running total $${budget.spentUsd().toFixed(3)})\n${phoneView}\n`,
            ...(finalText ? [`Final: ${finalText}`] : []),
            ...(error ? [`ERROR: ${error}`] : []),
          ].join('\n'),
        );
      },
    });
    console.log(
      `\n${formatTable(results)}\n\nworktrees under ${scratchDir} (registered in ${repoPath}; remove them, then \`git -C ${repoPath} worktree prune\`)`,
    );
    // A ticket stopped by its cap still counts as a verdict: with one plain error and one capped
    // ticket, the run succeeds. It fails if there were only plain errors, or no results at all.
    if (results.every(({ error, capHit }) => error && !capHit)) {
      throw new Error('no ticket was finished: there is no verdict');
    }
  },
});

/**
 * Node doesn't expand a tilde, and the default paths above contain one. Only a leading ~ that
 * stands alone or before a slash is replaced: ~/a becomes a in the home folder, while ~bob/a is
 * resolved against the current folder like other relative paths.
 */
function expandHome(path: string): string {
  return resolve(path.replace(/^~(?=\/|$)/, homedir()));
}
