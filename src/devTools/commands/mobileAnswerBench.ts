/*
 * Puts a fixed set of questions to a local model as the phone would, several times over, and
 * appends a section of results to a Markdown file. The options and the output path are checked
 * before the first question, as the passes may take long. Within a pass each answer joins the
 * history that later questions are sent with, so the order of the questions matters. The results
 * are collected by question across passes, and nothing is written if no question was answered.
 */
import { existsSync } from 'node:fs';
import { appendFile, mkdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';

import type { MobileTurnV1 } from '../../agent/mobile/relay/protocol.ts';
import { KELVO_TOOLS } from '../../core/tools/registry.ts';
import { kelvoCorpusRoot } from '../../data/recording/corpusRoot.ts';
import { envText } from '../../shared/env.ts';
import {
  type AnsweredQuestion,
  errorsOf,
  renderAnswerResults,
  repoReadsOf,
  toolsOf,
} from '../phone/answerResults.ts';
import { openAnswerWorld } from '../phone/answerWorld.ts';
import { type PhoneResult, askPhone } from '../phone/askPhone.ts';
import { cannedCalendarSnapshot, EVAL_SET, toQuestion } from '../phone/benchFixtures.ts';
import { readList, runCommand } from '../toolkit/commandLine.ts';
import { assertWritableFile } from '../toolkit/outputFolder.ts';
import { repetitions } from '../toolkit/paidBench.ts';

/** The model that the local server is asked for. */
const LOCAL_MODEL = 'gemma-4-12b';

const TITLE = `# How the local model answers the phone

Measured on the local llama-server by mobileAnswerBench; figures are medians over all passes.
`;

await runCommand({
  path: import.meta.filename,
  about: `How well does the local model answer the phone? Asks it thirteen questions about the connected
repositories, using a copy of the engineer's memory and a tracker that never changes. Its options
are environment variables:
  BENCH_MODE            treatment: list the repositories in the prompt (baseline)
  BENCH_RUNS            how often each question is asked (2)
  BENCH_LABEL           name of the results (the mode)
  BENCH_ONLY            only these questions, such as A,G
  BENCH_EXCLUDE_TOOLS   full names of tools to leave out
  BENCH_WARM            1: include the project's memory in the prompt
  BENCH_RESULTS         file for the results (~/Kelvo/mobile-bench/BENCH_RESULTS.md)
  BENCH_USER            whose memory it is (the first user's)`,
  flags: {},
  failure: '[bench] failed:',
  async run() {
    const { env } = process;
    const mode = envText(env, 'BENCH_MODE') ?? 'baseline';
    const label = envText(env, 'BENCH_LABEL') ?? mode;
    const passes = repetitions('BENCH_RUNS', 2);
    const only = readList(env['BENCH_ONLY']);
    const withheldTools = readList(env['BENCH_EXCLUDE_TOOLS']);
    // A misspelt or shortened name would match no tool and so withhold nothing, and the results
    // would look as if it had been left out.
    const unknown = withheldTools.filter((name) => !KELVO_TOOLS.some((tool) => tool.name === name));
    if (unknown.length > 0) {
      throw new Error(
        `BENCH_EXCLUDE_TOOLS: not a tool's full name: ${unknown.join(', ')} (mcp__kelvo__…)`,
      );
    }
    const file =
      envText(env, 'BENCH_RESULTS') ?? join(kelvoCorpusRoot(), 'mobile-bench', 'BENCH_RESULTS.md');
    assertWritableFile(file);

    const { withMemory, sources, warmed } = await openAnswerWorld(env, {
      hasRepos: mode === 'treatment',
      isWarm: envText(env, 'BENCH_WARM') === '1',
    });
    // One moment for the whole run, so that the questions and the calendar agree on the time in
    // all passes.
    const at = new Date();
    // The order is that of the question set, whatever the order in BENCH_ONLY. Ids that aren't in
    // the set select nothing.
    const questions = EVAL_SET.filter(({ id }) => only.length === 0 || only.includes(id));
    const answered: (AnsweredQuestion & { passes: PhoneResult[] })[] = questions.map(
      (question) => ({
        question,
        passes: [],
      }),
    );
    for (const pass of passes) {
      // Starts empty in each pass, so the answers of one pass can't help the next.
      const history: MobileTurnV1[] = [];
      for (const { question, passes: own } of answered) {
        const result = await withMemory((meetings) =>
          askPhone(toQuestion(question, history, at), {
            provider: 'local',
            role: 'cardChat',
            model: LOCAL_MODEL,
            apiKey: '',
            meetings,
            sources,
            warmed: { ...cannedCalendarSnapshot(at), ...warmed },
            withheldTools,
          }),
        );
        own.push(result);
        const { ok, answer, turns = '?', wallMs } = result;
        const tools = toolsOf(result);
        console.log(
          `[bench ${label}] pass ${pass} Q${question.id}: ok=${ok} turns=${turns} tools=${tools.length} err=${errorsOf(result).length} jira=${tools.includes('search_jira')} listRepos=${tools.includes('list_repositories')} repoReads=${repoReadsOf(result)} dur=${(wallMs / 1000).toFixed(1)}s`,
        );
        // A question that failed leaves no turn behind, and neither does one that stands alone.
        // The next question sees only the answered turns before it.
        if (answer && !question.standalone) {
          history.push({ question: question.text, answerMarkdown: answer.answerMarkdown });
        }
      }
    }
    const results = answered.flatMap((one) => one.passes);
    // Also true for an empty list, so a BENCH_ONLY that matches no question ends here with "no
    // question" instead of adding an empty section.
    if (results.every(({ ok }) => !ok)) {
      throw new Error(`nothing was answered (${results[0]?.errorCode ?? 'no question'})`);
    }

    await mkdir(dirname(file), { recursive: true });
    const section = renderAnswerResults(answered, { label, mode, passes: passes.length });
    // The title is written only when the file is new; later runs add their section below the
    // earlier ones. The mode makes a new file readable by its owner alone and doesn't change an
    // existing one.
    await appendFile(file, existsSync(file) ? section : `${TITLE}${section}`, { mode: 0o600 });
    console.log(`[bench] appended results for "${label}" → ${file}`);
  },
});
