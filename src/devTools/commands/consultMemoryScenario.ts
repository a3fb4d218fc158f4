/*
 * Asks questions about an invented world in every combination of question, arm, head, thinking
 * setting and repetition, and scores each answer with the question's own checks. A run seeds a new
 * world, composes the head from it, asks, and closes the world again. The dry run uses the same
 * world and the same headOf, so it shows which heads would hold the lesson, but returns before the
 * bench is opened and a model is asked.
 */
import { join } from 'node:path';

import { composeArchitectureHead } from '../../core/context/architectureHead.ts';
import type { MeetingsDeps } from '../../core/meetings/archive.ts';
import { getProjectMemory } from '../../data/memory/projectMemory.ts';
import { envText } from '../../shared/env.ts';
import { withThinkingBudget } from '../gather/gatherAb.ts';
import { answerText, askPhone, outcomeOf, spokenQuestion } from '../phone/askPhone.ts';
import { consultMemoryOf, openConsultBench, TIME_ZONE } from '../phone/consultBench.ts';
import {
  mentionsLesson,
  offersMore,
  SCENARIO_QUESTIONS,
  SYNTH_DIGEST,
} from '../phone/consultQuestions.ts';
import {
  readTestWorld,
  seedWorld,
  TEST_WORLD_FOLDER,
  type TestWorld,
} from '../sources/seedTestWorld.ts';
import { readList, runCommand } from '../toolkit/commandLine.ts';
import { chosenQuestions, repetitions } from '../toolkit/paidBench.ts';
import { runCells } from '../toolkit/runCells.ts';

/**
 * Worlds are seeded and questions asked as of this moment, so the age of a note is the same in
 * every run, whatever the day.
 */
const NOW = '2026-10-01T22:30:00.000Z';
const USER = { userId: 'bench-user', userName: 'Mira' } as const;

/** How many characters about the project the prompt may begin with. */
const HEAD_CHARS: Readonly<Record<string, number>> = { none: 0, '2k': 2000, all: 100_000 };

/**
 * Searched for literally, capitals included. It must therefore occur in the lesson's text in
 * consultWorld.json, or hasLesson would be false for all heads.
 */
const LESSON = 'snapshot copy';

await runCommand({
  path: import.meta.filename,
  about: `Do the phone's answers change if it knows the earlier questions? Asks related and unrelated
questions about an invented world, with and without the earlier ones. Needs a Google key in
GOOGLE_API_KEY. Its options are environment variables:
  CM_OUT_DIR      folder for results.jsonl; required
  CM_BUDGET_USD   maximum total cost (3)
  CM_REPS         how often each question is asked (3)
  CM_ARMS         off,on: without and with the earlier questions
  CM_ONLY         only these questions, such as R2,U4
  CM_RECALL       1: add an older lesson, and two questions that it answers
  CM_HEADS        none, 2k, all: how much project background the prompt begins with (none)
  CM_THINK        off, default: how much the model thinks (off)
  CM_DRY          1: only show which prompts contain the lesson, at no cost`,
  flags: {},
  failure: '[cms] failed:',
  async run() {
    const { env } = process;
    env['TZ'] = TIME_ZONE;
    const hasRecall = envText(env, 'CM_RECALL') === '1';
    const world = await readConsultWorld(hasRecall);
    const heads = readList(envText(env, 'CM_HEADS') ?? 'none');
    // Object.hasOwn keeps inherited names such as "constructor" from passing. The check is needed
    // because headOf returns an empty head for a name it doesn't know, and a typing error would
    // look like "none".
    const unknown = heads.filter((head) => !Object.hasOwn(HEAD_CHARS, head));
    if (unknown.length > 0) throw new Error(`CM_HEADS: unknown: ${unknown.join(', ')}`);
    // The filter comes before the choice, so CM_ONLY can pick a recall question only together with
    // CM_RECALL=1.
    const questions = chosenQuestions(
      'CM_ONLY',
      SCENARIO_QUESTIONS.filter(({ isRecall }) => hasRecall || !isRecall),
    );
    if (envText(env, 'CM_DRY')) {
      // One world is enough here, since no model runs that could write to it. The head doesn't
      // depend on the question, so the same head shows the same figures for each id.
      const memory = await seedWorld(world, { ...USER, now: NOW });
      for (const { id } of questions) {
        for (const head of heads) {
          const text = headOf(head, memory);
          console.log(
            `[cms] DRY ${id}/${head} headChars=${text.length} hasLesson=${text.includes(LESSON)}`,
          );
        }
      }
      return;
    }

    const reps = repetitions('CM_REPS');
    const { apiKey, model, budget, arms, results } = openConsultBench(3);
    const thinking = readList(envText(env, 'CM_THINK') ?? 'off');
    // The repetition changes fastest and the question slowest. With the defaults, a question gets
    // 2 arms × 1 head × 1 thinking setting × 3 repetitions, which is 6 runs.
    const cells = questions.flatMap((asked) =>
      arms.flatMap((arm) =>
        heads.flatMap((head) =>
          thinking.flatMap((think) => reps.map((rep) => ({ asked, arm, head, think, rep }))),
        ),
      ),
    );
    console.log(
      `[cms] model=${model} budget=$${budget.limitUsd} reps=${reps.length} arms=${arms.join(',')}`,
    );
    await runCells(
      cells,
      async ({ asked, arm, head, think, rep }) => {
        const { id, question } = asked;
        // One run's notes must not reach the next one.
        const memory = await seedWorld(world, { ...USER, now: NOW });
        // Composed before the question is asked, so the head can't contain notes from this very
        // run. The line in the results reports on exactly this text.
        const memoryHead = headOf(head, memory);
        // A budget of 0 turns thinking off; any setting other than "off" leaves the model's
        // default. The call is passed as a function so that it runs with the budget in place.
        const result = await withThinkingBudget(think === 'off' ? 0 : 'default', () =>
          askPhone(spokenQuestion(`cms-${id}-${arm}-${rep}`, question, NOW), {
            budget,
            model,
            apiKey,
            meetings: memory,
            warmed: { userName: USER.userName, memoryHead },
            consultMemory: consultMemoryOf(arm),
          }),
        );
        memory.db.close();
        const { ok, answer, toolCalls, turns, costUsd, wallMs, reasoningTokens } = result;
        // Stays empty if there is no answer, so a failed run can be told from one whose answer
        // failed the checks.
        const checks: Record<string, boolean> = {};
        if (answer) {
          const text = answerText(answer);
          // The question's own checks see the whole answer text, whereas an offer counts only if
          // it is in the spoken part.
          for (const [name, check] of Object.entries(asked.checks)) checks[name] = check(text);
          checks['offer'] = offersMore(answer.spokenAnswer);
          // Applies if the lesson is in the world but the question isn't about it. True then means
          // that the lesson turned up in an answer where nobody asked for it.
          if (hasRecall && !asked.isRecall) checks['dragIn'] = mentionsLesson(text);
        }
        const tools = toolCalls.map(({ tool }) => tool);
        return {
          ok,
          line: {
            id,
            arm,
            head,
            think,
            rep,
            question,
            headHasLesson: memoryHead.includes(LESSON),
            headChars: memoryHead.length,
            ...outcomeOf(result),
            checks,
            tools,
            turns,
            costUsd,
            wallMs,
            model,
            reasoningTokens,
          },
          consoleLine: `${id}/${arm}/${head}/${think}/${rep} ok=${ok} tools=${tools.length} ${JSON.stringify(checks)} $${costUsd.toFixed(4)}`,
        };
      },
      { prefix: 'cms', budget, results },
    );
  },
});

/**
 * The lesson is an old one. Newer notes and meetings push it out of the part that every prompt
 * contains.
 */
async function readConsultWorld(hasRecall: boolean): Promise<TestWorld> {
  // Without recall, entries marked recallOnly are taken out of the meetings and the project
  // memory; the rest of the world stays as it was read.
  const world = await readTestWorld(join(TEST_WORLD_FOLDER, 'consultWorld.json'));
  // The presence of the field decides, not its value: even recallOnly: false marks an entry.
  const isIn = (entry: object) => hasRecall || !('recallOnly' in entry);
  return {
    ...world,
    meetings: world.meetings.filter(isIn),
    projectMemory: world.projectMemory.filter(isIn),
  };
}

/**
 * Composes the project background for one head size from an invented digest and the world's
 * project memory, cut to the size's limit, such as 2000 characters for "2k".
 */
function headOf(name: string, { store }: MeetingsDeps): string {
  const maxChars = HEAD_CHARS[name];
  // Covers "none", whose limit is 0. Unknown names would end here too, but run has rejected them
  // by then.
  if (!maxChars) return '';
  const repoDigest = { archDigest: SYNTH_DIGEST, repoMap: '' };
  return composeArchitectureHead({ repoDigest, projectMemory: getProjectMemory(store), maxChars });
}
