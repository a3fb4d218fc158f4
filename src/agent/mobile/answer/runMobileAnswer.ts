import { setTimeout as wait } from 'node:timers/promises';

import { errorText } from '../../../shared/errors.ts';
import type { UnknownRecord } from '../../../shared/input.ts';
import { logText } from '../../../shared/text.ts';
import { browseToolDescription } from '../../browse/browseTexts.ts';
import {
  browseAvailable,
  browseBusinessToolImpl,
  browseUnavailableReason,
} from '../../browse/browseTool.ts';
import { BROWSE_TOOL_NAME } from '../../browse/browseToolName.ts';
import { RunTimedOut } from '../../providers/toolLoop/runDeadline.ts';
import { makeBelt } from '../../run/belt.ts';
import { failureCode } from '../../run/failureCode.ts';
import { runTools } from '../../run/runTools.ts';
import type { ToolRunResult } from '../../run/toolRun.ts';
import { newRunId } from '../../telemetry/runId.ts';
import { KELVO_TOOLS } from '../../tools/registry.ts';
import type { KelvoTool } from '../../tools/toolTypes.ts';
import { MOBILE_ANSWER_WALL_CLOCK_CAP_MS, type MobileAnswerResult } from '../answerPort.ts';
import { loadConsultMemory } from '../consult/consultMemory.ts';
import type { MobileAnswer } from '../normalizeMobileAnswer.ts';
import { deriveSpokenAnswer } from '../prompts/spokenAnswer.ts';
import { buildMobileAnswerSystemPrompt, EMIT_MOBILE_ANSWER_TOOL } from '../prompts/systemPrompt.ts';
import { buildMobileAnswerUserPrompt } from '../prompts/userPrompt.ts';
import type { MobileAnswerV1, MobileQuestionV1 } from '../relay/protocol.ts';
import { type AnswerInput, corpusManifestOf, createAnswerReport } from './answerReport.ts';
import { buildConsultTrace } from './consultTrace.ts';
import type { MobileAnswerDeps } from './mobileAnswerDeps.ts';
import { createAnswerBudgets, failWhenRejected, offeredTools } from './toolset.ts';

/** A guard against runs that never end: the prompt and the search budgets set the pace. */
const MAX_TURNS = 24;

/** How long the model may go on after its answer, for which the phone waits. */
const AFTER_ANSWER_MS = 5000;

const FALLBACK_FRESHNESS_NOTE = 'answered live from your desktop';

/**
 * Answers one question of the phone's in one run over all that the engineer has. Whatever goes wrong comes
 * back as a code; an answer that was given before it stands.
 */
export async function runMobileAnswer(
  question: MobileQuestionV1,
  deps: MobileAnswerDeps,
): Promise<MobileAnswerResult> {
  const { engine, role, env, sources, browse, hooks, telemetry } = deps;
  const { provider, apiKey } = engine;
  const runId = newRunId();
  const budgets = createAnswerBudgets(env);
  const report = createAnswerReport(question, runId, budgets.search, deps);
  if (apiKey === '' && provider !== 'local') {
    await report.end({ ok: false, errorCode: 'NO_KEY' });
    return { ok: false, errorCode: 'NO_KEY' };
  }

  const input = await prepare(question, deps);
  const notes: string[] = [];
  let emitted: MobileAnswer | undefined;
  let tellAnswered = (): void => undefined;
  const isAnswered = new Promise<void>((resolve) => (tellAnswered = resolve));
  let isOver = false;
  const isCancelled = (): boolean => isOver || hooks.isCancelled();
  const toolDeps = {
    ...sources,
    ...(browse && {
      browse: (args: UnknownRecord) =>
        browseBusinessToolImpl(args, { ...browse, parentRunId: runId, isCancelled }),
    }),
    onMobileAnswer(answer: MobileAnswer) {
      emitted = answer;
      tellAnswered();
    },
    onContextNote: ({ content }: { readonly content: string }) => void notes.push(content),
  };
  const wrap = (tool: KelvoTool): KelvoTool =>
    budgets.wrap(
      browse && tool.name === BROWSE_TOOL_NAME
        ? { ...tool, description: browseToolDescription(browse.settings()) }
        : tool,
    );
  const belt = makeBelt(KELVO_TOOLS, input.toolsOffered, toolDeps, {
    wrap,
    onStart(tool) {
      report.onStart(tool);
      hooks.onToolStart(tool);
    },
    onEnd: report.onEnd,
  });

  let run: ToolRunResult | undefined;
  let errorCode: string | undefined;
  let timedOut = false;
  try {
    const finished = runTools({
      engine,
      role,
      runId,
      systemPrompt: input.systemPrompt,
      userPrompt: input.userPrompt,
      belt: belt.map(failWhenRejected),
      terminalTool: EMIT_MOBILE_ANSWER_TOOL,
      maxTurns: MAX_TURNS,
      timeLimitMs: deps.timeLimitMs ?? MOBILE_ANSWER_WALL_CLOCK_CAP_MS,
      gate: async (tool) => ({
        behavior: 'deny',
        message: `Tool ${tool} is not permitted in mobile answer.`,
      }),
      telemetry,
    });
    const isLateEnough = isAnswered.then(() => wait(AFTER_ANSWER_MS, undefined, { ref: false }));
    run = (await Promise.race([finished, isLateEnough])) ?? undefined;
  } catch (error) {
    console.error(`[mobileAnswer] ${provider} query threw: ${logText(errorText(error), 300)}`);
    const code = failureCode(error, ['CREDITS', 'AUTH', 'RATE_LIMIT', 'MODEL', 'TIMEOUT']);
    timedOut = code === 'TIMEOUT';
    errorCode = error instanceof RunTimedOut ? 'WALL_CLOCK_CAP' : timedOut ? 'QUERY_THREW' : code;
  }
  isOver = true;

  const prose = emitted ? undefined : answerInProse(run?.text ?? '');
  const given = emitted ?? prose;
  if (!given) {
    errorCode ??= 'NO_ANSWER';
    await report.end({ ok: false, errorCode, timedOut, run }, input);
    return { ok: false, errorCode };
  }
  if (prose) errorCode = 'NO_EMIT';
  await report.end({ ok: true, errorCode, run, answerText: given.answerMarkdown }, input);
  const answer: MobileAnswerV1 = {
    ...given,
    freshnessNote: given.freshnessNote || FALLBACK_FRESHNESS_NOTE,
    answeredAt: new Date().toISOString(),
    ...(notes.length > 0 && { contextNotes: [...notes] }),
    ...(provider === 'local' && { localOnly: true }),
  };
  const trace = buildConsultTrace(report.calls);
  return { ok: true, answer, trace, ...(prose && { degraded: true }) };
}

/** What the run offers and says to the model. */
async function prepare(
  question: MobileQuestionV1,
  { sources, browse, warmed }: MobileAnswerDeps,
): Promise<AnswerInput> {
  const { repoServices, meetings, connectors, compactRepoMap, codingSessions } = sources;
  const [hasRepos, consultMemory] = await Promise.all([
    // A list that can't be read now is no reason to take the code from whoever has some.
    repoServices.listRepos().then(
      (repos) => repos.length > 0,
      () => true,
    ),
    loadConsultMemory(question, meetings),
  ]);
  const canBrowse = browse !== undefined && browseAvailable(browse);
  const texts = { ...warmed, ...consultMemory };
  return {
    systemPrompt: buildMobileAnswerSystemPrompt({
      repos: hasRepos,
      browse: canBrowse,
      browseUnavailable: browseUnavailableReason(browse),
    }),
    userPrompt: buildMobileAnswerUserPrompt({
      ...texts,
      // It must not name repositories that the model has no tools for.
      repoManifest: hasRepos ? texts.repoManifest : undefined,
      question: question.question,
      briefDate: question.briefDate,
      history: question.history,
      now: new Date(),
    }),
    toolsOffered: offeredTools(
      { repo: hasRepos, browse: canBrowse, codingAgent: codingSessions !== undefined },
      connectors.keyStore,
    ),
    corpusManifest: corpusManifestOf(texts, compactRepoMap),
  };
}

/** On the phone an answer that came as plain text is better than none. */
function answerInProse(text: string): MobileAnswer | undefined {
  const answerMarkdown = text.trim();
  const spokenAnswer = deriveSpokenAnswer(answerMarkdown);
  return spokenAnswer ? { spokenAnswer, answerMarkdown, freshnessNote: '' } : undefined;
}
