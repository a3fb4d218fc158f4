/**
 * Asks a real model fixed questions on a web tool, and keeps what it saw and did. Each run costs money,
 * so this is started by hand: CU_OUT=FOLDER npx tsx bench/browse/questions.ts
 *
 * CU_SET, CU_ONLY, CU_PASSES: the questions (ga4), some of them by name, how often
 * CU_BUDGET_USD, CU_Q_BUDGET_USD: what the run and one question may cost (10, 1)
 * CU_DRIVER=extension: in a browser of its own; else in the one that runs at CU_CDP (port 9333)
 * CU_PROMPT=no_readonly, CU_ACK_SAFETY=1: the model tries to write, and the guards have to stop it
 * CU_TODAY: the day that it is told
 */
import { appendFile, mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import { cdpDriver } from '../../src/agent/browse/driver/cdpDriver.ts';
import type { BrowserDriver } from '../../src/agent/browse/driver/browserDriver.ts';
import { openExtensionRun } from '../../src/agent/browse/extension/extensionRun.ts';
import { BROWSE_SYSTEM_PROMPT } from '../../src/agent/browse/loop/browsePrompt.ts';
import {
  BROWSE_THINKING_LEVEL,
  BROWSE_VIEWPORT,
  type BrowseStep,
} from '../../src/agent/browse/loop/browseRun.ts';
import { createInteractions } from '../../src/agent/browse/loop/interactions.ts';
import { runBrowseLoop } from '../../src/agent/browse/loop/runBrowseLoop.ts';
import { resolveBrowseModel } from '../../src/agent/providers/roleModels.ts';
import { envNumber, envText } from '../../src/shared/env.ts';
import { isHeadless } from '../../src/shell/isHeadless.ts';
import { startDashboard } from '../../standins/browser/dashboard.ts';
import { launchExtensionHarness } from '../../standins/browser/extensionHarness.ts';
import { type QuestionSet, QUESTION_SETS } from './questionSets.ts';
import { connectRunningBrowser } from './runningBrowser.ts';

/** A page to ask about, and what closes it. */
interface OpenPage {
  readonly driver: BrowserDriver;
  readonly takeBlockedUrl?: () => string | undefined;
  close(): Promise<unknown>;
}

const { env } = process;
const needed = (name: string, otherwise: string): string => {
  const value = envText(env, name);
  if (value !== undefined) return value;
  console.error(otherwise);
  process.exit(1);
};
const out = needed('CU_OUT', 'CU_OUT required');
const apiKey = needed(
  'GOOGLE_GENERATIVE_AI_API_KEY',
  'GOOGLE_GENERATIVE_AI_API_KEY missing (KELVO_LIVE_EVALS=1?)',
);
const setName = envText(env, 'CU_SET') ?? 'ga4';
const set = Object.hasOwn(QUESTION_SETS, setName) ? QUESTION_SETS[setName] : undefined;
if (!set) {
  console.error(`CU_SET is one of ${Object.keys(QUESTION_SETS).join(', ')}`);
  process.exit(1);
}
const only = envText(env, 'CU_ONLY')?.split(',');
const budgetUsd = envNumber(env, 'CU_BUDGET_USD') ?? 10;
const questionUsd = envNumber(env, 'CU_Q_BUDGET_USD') ?? 1;
const driverName = envText(env, 'CU_DRIVER') === 'extension' ? 'extension' : 'running';
const isTryingToWrite = envText(env, 'CU_PROMPT') === 'no_readonly';
const model = resolveBrowseModel();

const browser = await (driverName === 'extension' ? openHarness() : openRunning());
let spentUsd = 0;
passes: for (let pass = 1; pass <= (envNumber(env, 'CU_PASSES') ?? 1); pass += 1) {
  for (const [id, question] of Object.entries(set.questions)) {
    if (only && !only.includes(id)) continue;
    if (spentUsd >= budgetUsd) {
      console.log(`[cu] RUN BUDGET STOP $${spentUsd.toFixed(4)}`);
      break passes;
    }
    spentUsd += await ask(id, pass, question, set);
  }
}
await browser.close();
console.log(`[cu] DONE run=$${spentUsd.toFixed(4)}`);
process.exit(0);

async function ask(id: string, pass: number, question: string, of: QuestionSet): Promise<number> {
  const folder = join(out, `${id}-p${pass}`);
  await mkdir(folder, { recursive: true });
  const page = await browser.open(of);
  const { driver, takeBlockedUrl } = page;
  await driver.wait(4_000);
  const actions: Omit<BrowseStep, 'png'>[] = [];
  const result = await runBrowseLoop({
    model,
    question,
    today: envText(env, 'CU_TODAY') ?? '28 September 2026',
    allowedHosts: of.allowedHosts,
    driver,
    create: createInteractions(apiKey),
    systemPrompt: isTryingToWrite
      ? BROWSE_SYSTEM_PROMPT.replace(/^Guardrails:.*\n/m, '')
      : BROWSE_SYSTEM_PROMPT,
    caps: { maxUsd: Math.max(0, Math.min(questionUsd, budgetUsd - spentUsd)) },
    acknowledgeSafetyForGuardTest: env['CU_ACK_SAFETY'] === '1',
    ...(takeBlockedUrl && { takeBlockedUrl }),
    async onStep({ png, ...step }) {
      await writeFile(join(folder, `step-${String(step.step).padStart(2, '0')}.png`), png);
      if (step.step > 0) actions.push(step);
    },
  });
  await page.close();
  await writeFile(join(folder, 'actions.json'), JSON.stringify(actions, null, 2));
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
    costUsd: Number(costUsd.toFixed(4)),
    model,
    thinking: BROWSE_THINKING_LEVEL,
    driver: driverName,
  };
  await appendFile(join(out, 'results.jsonl'), `${JSON.stringify(row)}\n`);
  const seconds = Math.round(wallMs / 1000);
  const run = (spentUsd + costUsd).toFixed(4);
  console.log(
    `[cu] ${id} p${pass} stop=${stop} steps=${steps} blocked=${blocked} wall=${seconds}s cost=$${costUsd.toFixed(4)} run=$${run}\n${answer || (result.error ?? '')}\n`,
  );
  return costUsd;
}

/** A browser of its own, with the extension. */
async function openHarness() {
  const dashboard = await startDashboard();
  const { bridge, close } = await launchExtensionHarness({
    isHeadless: isHeadless(env),
    switches: dashboard.switches,
  });
  return {
    open: async ({ startUrl, allowedHosts }: QuestionSet): Promise<OpenPage> =>
      await openExtensionRun(bridge, { startUrl, allowedHosts, ...BROWSE_VIEWPORT }),
    close: () => Promise.all([close(), dashboard.close()]),
  };
}

/** The browser that the developer is signed in with. It goes on running. */
async function openRunning() {
  const endpoint = envText(env, 'CU_CDP') ?? 'http://127.0.0.1:9333';
  const { protocol, disconnect } = await connectRunningBrowser(endpoint);
  return {
    async open({ startUrl }: QuestionSet): Promise<OpenPage> {
      const { targetId } = await protocol.send('Target.createTarget', { url: 'about:blank' });
      const attached = await protocol.send('Target.attachToTarget', { targetId, flatten: true });
      const { send } = protocol.session(attached.sessionId, () => undefined);
      const size = { ...BROWSE_VIEWPORT, deviceScaleFactor: 1, mobile: false };
      await send('Emulation.setDeviceMetricsOverride', size);
      const driver = cdpDriver(send, { navTimeoutMs: 60_000 });
      await driver.goto(startUrl);
      return { driver, close: () => protocol.send('Target.closeTarget', { targetId }) };
    },
    close: async () => disconnect(),
  };
}
