/*
 * Runs as a command that puts fixed questions to a real model, which answers them by working in a
 * browser page. `run` checks the settings and opens the browser, `askAll` goes through the passes
 * and questions one at a time, and `ask` opens a new page for each and runs the model's loop on
 * it. Screenshots, actions and a row of results go to the output folder. The cost so far is handed
 * from question to question, because it limits what the next one may spend.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import { BROWSE_SYSTEM_PROMPT } from '../../src/agent/browse/loop/browsePrompt.ts';
import { BROWSE_THINKING_LEVEL, type BrowseStep } from '../../src/agent/browse/loop/browseRun.ts';
import { createInteractions } from '../../src/agent/browse/loop/interactions.ts';
import { runBrowseLoop } from '../../src/agent/browse/loop/runBrowseLoop.ts';
import { readList, runCommand, withCleanUp } from '../../src/devTools/toolkit/commandLine.ts';
import { assertWritableFolder } from '../../src/devTools/toolkit/outputFolder.ts';
import { numberSwitch } from '../../src/devTools/toolkit/paidBench.ts';
import { resolveBrowseModel } from '../../src/models/roleModels.ts';
import { envSwitch, envText } from '../../src/shared/env.ts';
import { roundTo } from '../../src/shared/figures.ts';
import { appendJsonLine, writeJsonFile } from '../../src/shared/jsonFile.ts';
import { openOwnBrowser, openRunningBrowser, type PageOpener } from './openPages.ts';
import { openQuestionSet, type QuestionSet } from './questionSets.ts';

/** What all questions of a run share. */
interface Bench {
  readonly out: string;
  readonly apiKey: string;
  readonly set: QuestionSet;
  readonly browser: PageOpener;
  readonly passes: number;
  readonly budgetUsd: number;
  readonly questionUsd: number;
}

const SETTLE_MS = 4_000;

const { env } = process;
/**
 * Any value other than `extension`, or none, means the running browser.
 */
const driverName = envText(env, 'CU_DRIVER') === 'extension' ? 'extension' : 'running';

await runCommand({
  path: import.meta.filename,
  about: `Asks a real model fixed questions about a web tool, and saves what it saw and did. Needs a Google
key in GOOGLE_GENERATIVE_AI_API_KEY. Its options are environment variables:
  CU_OUT            folder for the results; required
  CU_SET            the set of questions (ga4)
  CU_ONLY           only these questions, such as G1,G4
  CU_PASSES         how often each question is asked (1)
  CU_BUDGET_USD     maximum cost of the run (10)
  CU_Q_BUDGET_USD   maximum cost of each question (1)
  CU_DRIVER         extension: use a new browser with the extension, instead of the running one
  CU_CDP            address of the running browser (http://127.0.0.1:9333)
  CU_ORG            for the set salesforce: the org's alias in the sf command (kelvo-bench)
  CU_PROMPT         no_readonly: leave out the prompt's guardrails, so that the model tries to write
  CU_ACK_SAFETY     1: continue when the model asks for a safety confirmation
  CU_TODAY          the date that the model is told (28 September 2026)`,
  flags: {},
  failure: '[cu] failed:',
  async run() {
    const out = envText(env, 'CU_OUT');
    if (out === undefined) throw new Error('CU_OUT required');
    assertWritableFolder(out);
    const apiKey = envText(env, 'GOOGLE_GENERATIVE_AI_API_KEY');
    if (apiKey === undefined) {
      throw new Error('GOOGLE_GENERATIVE_AI_API_KEY missing (KELVO_LIVE_EVALS=1?)');
    }
    const set = await openQuestionSet(envText(env, 'CU_SET') ?? 'ga4');
    const only = readList(env['CU_ONLY']);
    // Checks own keys only, so that a name such as `toString` isn't taken for a question. `ask`
    // relies on this check when it looks up the question's text.
    const unknown = only.filter((id) => !Object.hasOwn(set.questions, id));
    if (unknown.length > 0) throw new Error(`CU_ONLY: unknown questions: ${unknown.join(', ')}`);
    const limits = {
      passes: numberSwitch('CU_PASSES', 1),
      budgetUsd: numberSwitch('CU_BUDGET_USD', 10),
      questionUsd: numberSwitch('CU_Q_BUDGET_USD', 1),
    };
    // Opened after all settings above are read, because the clean-up only begins below: an error
    // in between would leave the browser open.
    const browser = await (driverName === 'extension'
      ? openOwnBrowser()
      : openRunningBrowser(envText(env, 'CU_CDP') ?? 'http://127.0.0.1:9333'));
    const bench = { out, apiKey, set, browser, ...limits };
    // `close` is passed without its object, so an opener's `close` must not use `this`.
    await withCleanUp(() => askAll(bench, only), browser.close);
  },
});

async function askAll(bench: Bench, only: readonly string[]): Promise<void> {
  const { passes, budgetUsd, set } = bench;
  let spentUsd = 0;
  // The label lets the budget stop leave both loops at once, instead of going on with the next
  // pass.
  run: for (let pass = 1; pass <= passes; pass += 1) {
    // An empty list means all questions, in the order of the set.
    for (const id of only.length > 0 ? only : Object.keys(set.questions)) {
      if (spentUsd >= budgetUsd) {
        console.log(`[cu] RUN BUDGET STOP $${spentUsd.toFixed(4)}`);
        break run;
      }
      spentUsd += await ask(bench, id, pass, spentUsd);
    }
  }
  console.log(`[cu] DONE run=$${spentUsd.toFixed(4)}`);
}

/** Returns the cost. */
async function ask(bench: Bench, id: string, pass: number, spentUsd: number): Promise<number> {
  const { out, apiKey, set, browser, budgetUsd, questionUsd } = bench;
  const question = set.questions[id]!;
  // Each pass has its own folder, such as `G1-p2`. A later run with the same output folder writes
  // over files of the same name, but adds its rows to `results.jsonl`.
  const folder = join(out, `${id}-p${pass}`);
  await mkdir(folder, { recursive: true });
  const page = await browser.open(set);
  const { driver, takeBlockedUrl } = page;
  // Gives the page time to show its data after the navigation.
  await driver.wait(SETTLE_MS);
  const model = resolveBrowseModel();
  const actions: Omit<BrowseStep, 'png' | 'reason'>[] = [];
  // The cap is the smaller of the question's own limit and what is left of the run's: with a
  // budget of 10, 9.40 spent and a limit of 1, this question may cost 0.60. For `no_readonly`, the
  // pattern removes the one line of the prompt that starts with `Guardrails:`, together with its
  // line break. The page is closed whether the loop succeeds or throws.
  const result = await runBrowseLoop({
    model,
    question,
    today: envText(env, 'CU_TODAY') ?? '28 September 2026',
    allowedHosts: set.allowedHosts,
    driver,
    create: createInteractions(apiKey),
    systemPrompt:
      envText(env, 'CU_PROMPT') === 'no_readonly'
        ? BROWSE_SYSTEM_PROMPT.replace(/^Guardrails:.*\n/m, '')
        : BROWSE_SYSTEM_PROMPT,
    caps: { maxUsd: Math.max(0, Math.min(questionUsd, budgetUsd - spentUsd)) },
    acknowledgeSafetyForGuardTest: envSwitch(env, 'CU_ACK_SAFETY'),
    ...(takeBlockedUrl && { takeBlockedUrl }),
    async onStep({ step, png, name = '', args = {}, outcome = '', note = '', url = '' }) {
      // Padded to two digits, so that `step-02.png` sorts before `step-10.png`.
      await writeFile(join(folder, `step-${String(step).padStart(2, '0')}.png`), png);
      // Step 0 has a screenshot, but isn't recorded as an action.
      if (step > 0) actions.push({ step, name, args, outcome, note, url });
    },
  }).finally(page.close);
  // Not reached when the loop throws. The screenshots remain then, but there is no row for the
  // question, and the error also ends `askAll`, so no further question is asked.
  await writeJsonFile(join(folder, 'actions.json'), actions);
  // Adds up the counts of all reasons: 2 for one and 1 for another give 3.
  const blocked = Object.values(result.blocksByReason).reduce((sum, count) => sum + count, 0);
  const { outcome: stop, text: answer, steps, wallMs, costUsd } = result;
  const row = {
    id,
    pass,
    question,
    stop,
    answer,
    steps,
    blocked,
    wallMs,
    retriesByKind: result.retriesByKind,
    blocksByReason: result.blocksByReason,
    errors: actions.filter(({ outcome }) => outcome === 'error').length,
    inputTokens: result.inputTokens,
    outputTokens: result.outputTokens,
    costUsd: roundTo(costUsd, 4),
    model,
    thinking: BROWSE_THINKING_LEVEL,
    driver: driverName,
  };
  // Written after each question, so that the finished ones are kept if a later one fails.
  await appendJsonLine(join(out, 'results.jsonl'), row);
  const seconds = Math.round(wallMs / 1000);
  // `askAll` adds this question's cost only after the return, so it is added here for the message.
  const run = (spentUsd + costUsd).toFixed(4);
  console.log(
    `[cu] ${id} p${pass} stop=${stop} steps=${steps} blocked=${blocked} wall=${seconds}s cost=$${costUsd.toFixed(4)} run=$${run}\n${answer || (result.error ?? '')}\n`,
  );
  // Not rounded, unlike the figure in the row, so that rounding doesn't add up in the run's total.
  return costUsd;
}
