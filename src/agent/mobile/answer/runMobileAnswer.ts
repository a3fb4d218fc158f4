/*
 * Takes one question through a whole run. It checks the key, has prepareRun build prompts and tool
 * names, wraps those tools with budgets and report, and hands them to runTools. The answer is then
 * collected from answerTools.end(), because the model delivers it through a tool call and not as
 * the run's return value. If there is none, the run's plain text is tried. Each return below comes
 * after a report.end call, so the report is closed before the caller gets the result.
 */
import { RunTimedOut } from '../../../core/providers/toolLoop/runDeadline.ts';
import { lacksKey } from '../../../core/run/engine.ts';
import { failureCode, REPORTED_CLASSES } from '../../../core/run/failureCode.ts';
import { runTools } from '../../../core/run/runTools.ts';
import type { ToolRunResult } from '../../../core/run/toolRun.ts';
import { newRunId } from '../../../core/telemetry/runId.ts';
import type { MobileAnswer } from '../../../core/tools/deliveries/mobileAnswer.ts';
import { errorText } from '../../../shared/errors.ts';
import { logText } from '../../../shared/text.ts';
import { MOBILE_ANSWER_WALL_CLOCK_CAP_MS, type MobileAnswerResult } from '../answerPort.ts';
import { deriveSpokenAnswer } from '../prompts/spokenAnswer.ts';
import { EMIT_MOBILE_ANSWER_TOOL } from '../prompts/systemPrompt.ts';
import type { MobileAnswerV1, MobileQuestionV1 } from '../relay/protocol.ts';
import { createAnswerReport } from './answerReport.ts';
import { createAnswerTools } from './answerTools.ts';
import { buildConsultTrace } from './consultTrace.ts';
import type { MobileAnswerDeps } from './mobileAnswerDeps.ts';
import { prepareRun } from './prepareRun.ts';
import { createAnswerBudgets } from './toolset.ts';

/**
 * Guards against runs that never end. What normally sets the pace are the prompt and the search
 * budgets.
 */
const MAX_TURNS = 24;

const FALLBACK_FRESHNESS_NOTE = 'answered live from your desktop';

/**
 * Answers one question from the phone in a single run over everything that the engineer has. Failures
 * are returned as a code.
 */
export async function runMobileAnswer(
  question: MobileQuestionV1,
  deps: MobileAnswerDeps,
): Promise<MobileAnswerResult> {
  const { engine, role, env, telemetry } = deps;
  const { provider } = engine;
  const runId = newRunId();
  const budgets = createAnswerBudgets(env);
  const report = createAnswerReport(question, runId, budgets.search, deps);
  // Checked before prepareRun, so that no repositories or memory are read for a run that can't
  // start. The report is closed here without input, as there is none yet.
  if (lacksKey(engine)) {
    await report.end({ ok: false, errorCode: 'NO_KEY' });
    return { ok: false, errorCode: 'NO_KEY' };
  }

  const input = await prepareRun(question, deps);
  const answerTools = createAnswerTools(input.toolsOffered, runId, budgets, report, deps);
  let run: ToolRunResult | undefined;
  let errorCode: string | undefined;
  let timedOut = false;
  try {
    run = await runTools({
      engine,
      role,
      runId,
      systemPrompt: input.systemPrompt,
      userPrompt: input.userPrompt,
      tools: answerTools.tools,
      terminalTool: EMIT_MOBILE_ANSWER_TOOL,
      maxTurns: MAX_TURNS,
      timeLimitMs: deps.timeLimitMs ?? MOBILE_ANSWER_WALL_CLOCK_CAP_MS,
      gate: async (tool) => ({
        behavior: 'deny',
        message: `Tool ${tool} is not permitted in mobile answer.`,
      }),
      onTurn: answerTools.onTurn,
      telemetry,
    });
    // The run can report its time limit in two ways: as a result with TIMEOUT, handled here, or by
    // throwing RunTimedOut, handled below. Both become WALL_CLOCK_CAP.
    errorCode = run.errorCode === 'TIMEOUT' ? 'WALL_CLOCK_CAP' : run.errorCode;
  } catch (error) {
    console.error(`[mobileAnswer] ${provider} query threw: ${logText(errorText(error), 300)}`);
    const code = failureCode(error, REPORTED_CLASSES);
    timedOut = code === 'TIMEOUT';
    // A timeout that isn't the run's own deadline becomes QUERY_THREW, and only the timedOut flag
    // tells the report about it.
    errorCode = error instanceof RunTimedOut ? 'WALL_CLOCK_CAP' : timedOut ? 'QUERY_THREW' : code;
  }
  // Runs after a throw too, so an answer that was already emitted is still delivered. After a
  // throw, run is undefined and there is no prose to fall back on.
  const { answer: emitted, notes } = answerTools.end();
  const prose = emitted ? undefined : answerInProse(run?.text ?? '');
  const finalAnswer = emitted ?? prose;
  if (!finalAnswer) {
    // Keeps the more precise code of a failed run. NO_ANSWER is left for runs that ended without
    // an error.
    errorCode ??= 'NO_ANSWER';
    await report.end({ ok: false, errorCode, timedOut, run }, input);
    return { ok: false, errorCode };
  }
  // Replaces any code from the run. It goes only to the report, while the phone gets degraded
  // instead.
  if (prose) errorCode = 'NO_EMIT';
  await report.end({ ok: true, errorCode, run, answerText: finalAnswer.answerMarkdown }, input);
  const answer: MobileAnswerV1 = {
    ...finalAnswer,
    freshnessNote: finalAnswer.freshnessNote || FALLBACK_FRESHNESS_NOTE,
    answeredAt: (deps.now?.() ?? new Date()).toISOString(),
    ...(notes.length > 0 && { contextNotes: notes }),
    ...(provider === 'local' && { localOnly: true }),
  };
  const trace = buildConsultTrace(report.calls);
  return { ok: true, answer, trace, ...(prose && { degraded: true }) };
}

/** On the phone, an answer in plain text is better than none. */
function answerInProse(text: string): MobileAnswer | undefined {
  const answerMarkdown = text.trim();
  const spokenAnswer = deriveSpokenAnswer(answerMarkdown);
  // The empty note is falsy, so the caller puts FALLBACK_FRESHNESS_NOTE in its place.
  return spokenAnswer ? { spokenAnswer, answerMarkdown, freshnessNote: '' } : undefined;
}
