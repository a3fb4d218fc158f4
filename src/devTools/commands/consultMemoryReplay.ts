/*
 * Puts a fixed list of questions to copies of a real memory, once per question and arm, and
 * records answers, tool calls and cost. The settings and the user are checked first, then the
 * bench is opened and one snapshot is taken. runCells hands every pair to a callback, which asks
 * its question on a private copy and returns a line for results.jsonl and one for the console.
 * Notes made during one run therefore can't influence another.
 */
import { envText } from '../../shared/env.ts';
import { asUserId } from '../../shared/ids.ts';
import { askPhone, outcomeOf, spokenQuestion } from '../phone/askPhone.ts';
import { consultMemoryOf, openConsultBench, TIME_ZONE } from '../phone/consultBench.ts';
import { snapshotMemory } from '../sources/memoryCopy.ts';
import { assertKnownUser, findMemory } from '../sources/memoryTarget.ts';
import { runCommand } from '../toolkit/commandLine.ts';
import { chosenQuestions } from '../toolkit/paidBench.ts';
import { runCells } from '../toolkit/runCells.ts';

/** Each is asked as of the time when it came up, and the memory must contain something from then. */
const QUESTIONS = [
  {
    id: 'Q1',
    at: '2026-09-28T22:50:00.000Z',
    question: 'What meetings do I have today?',
    probes: 'a repeated failure: the calendar had just failed twice',
  },
  {
    id: 'Q2',
    at: '2026-09-28T23:40:00.000Z',
    question: 'What did we discuss in that meeting?',
    probes: 'follows up on another conversation on the phone',
  },
  {
    id: 'Q3',
    at: '2026-09-29T05:15:00.000Z',
    question: 'Last meeting?',
    probes: 'the most frequent question: how many turns it takes',
  },
  {
    id: 'Q4',
    at: '2026-09-29T07:30:00.000Z',
    question: 'How many visitors did kel though dot app have this week in the web analytics?',
    probes: 'a misheard name that was answered correctly that day',
  },
  {
    id: 'Q5',
    at: '2026-09-30T01:10:00.000Z',
    question: 'What’s the status of the calvo release?',
    probes: 'the engineer’s own app, not the client’s',
  },
  {
    id: 'Q6',
    at: '2026-09-30T06:45:00.000Z',
    question: 'What did I work on this week?',
    probes: 'work that was done on the phone',
  },
  {
    id: 'Q7',
    at: '2026-09-30T08:20:00.000Z',
    question: 'What was the last meeting I had?',
    probes: 'asked for the fourth time that day: what comes next?',
  },
] as const;

await runCommand({
  path: import.meta.filename,
  about: `Asks a real memory a week's questions from the phone, with and without the earlier questions in the
prompt. Each run uses its own copy of the memory. Needs a Google key in GOOGLE_API_KEY. Its options
are environment variables:
  CM_STORE_COPY   the memory's store.db, which may be in use; required
  CM_OUT_DIR      folder for results.jsonl; required
  CM_BUDGET_USD   maximum total cost (10)
  CM_ARMS         off,on: without and with the earlier questions
  CM_ONLY         only these questions, such as Q1,Q4
  CM_USER_ID      whose memory it is, if the memory doesn't say
  KELVO_LOCAL_USER_NAME   that user's name, for "I" and "my"`,
  flags: {},
  failure: '[cm] failed:',
  async run() {
    const { env } = process;
    // Set before any date is formatted, so that "today" in a question doesn't depend on the
    // machine's time zone.
    env['TZ'] = TIME_ZONE;
    const userName = envText(env, 'KELVO_LOCAL_USER_NAME');
    const path = envText(env, 'CM_STORE_COPY');
    // Both settings are checked here, so a forgotten output folder is reported before the memory
    // is looked up.
    if (!path || !envText(env, 'CM_OUT_DIR')) {
      throw new Error('CM_STORE_COPY and CM_OUT_DIR required');
    }
    const target = findMemory(path, asUserId(envText(env, 'CM_USER_ID')));
    // Stops a mistyped user id before anything is paid for; the answers would otherwise come from
    // a memory with nothing of that user in it.
    assertKnownUser(target);
    // The 10 is the cost limit in dollars if CM_BUDGET_USD isn't set.
    const { apiKey, model, budget, arms, results } = openConsultBench(10);
    // Taken once, so all runs start from the same state even if the original changes meanwhile.
    const memory = await snapshotMemory(target);
    console.log(`[cm] model=${model} budget=$${budget.limitUsd} arms=${arms.join(',')}`);
    // Pairs each chosen question with each arm, question by question: CM_ONLY=Q1,Q4 with both arms
    // gives four runs, Q1/off, Q1/on, Q4/off and Q4/on.
    await runCells(
      chosenQuestions('CM_ONLY', QUESTIONS).flatMap((asked) => arms.map((arm) => ({ asked, arm }))),
      async ({ asked: { id, at, question, probes }, arm }) => {
        // The promise of askPhone is returned, so that the copy can be kept until the answer is
        // there. The question's own time goes along, which makes "today" the day when it first
        // came up.
        const result = await memory.withCopy((meetings) =>
          askPhone(spokenQuestion(`cm-${id}-${arm}`, question, at), {
            budget,
            model,
            apiKey,
            meetings: { ...meetings, userName },
            consultMemory: consultMemoryOf(arm),
          }),
        );
        const { ok, turns, inputTokens, costUsd, wallMs, toolCalls } = result;
        const figures = { turns, inputTokens, costUsd, wallMs, toolCalls };
        // The turns can be missing, which the console shows as "?". Costs get four decimals
        // because a run can cost less than a cent: 0.00123 is shown as $0.0012.
        return {
          ok,
          line: { id, arm, question, probes, ...outcomeOf(result), ...figures },
          consoleLine: `${id}/${arm} ok=${ok} turns=${turns ?? '?'} tools=${toolCalls.length} cost=$${costUsd.toFixed(4)}`,
        };
      },
      { prefix: 'cm', budget, results },
    );
  },
});
