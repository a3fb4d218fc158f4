/*
 * Asks a phone assistant the same questions under two system prompts, one for an engineer and one
 * for the asker's own role, and records the answers side by side. Settings come from the
 * environment and are checked before the memory is opened. Each pair of question and arm becomes a
 * cell, and each cell works on its own copy of one snapshot, so the order of the cells can't
 * change an answer. All cells draw on one budget and write to one results file.
 */
import { buildMobileAnswerSystemPrompt } from '../../agent/mobile/prompts/systemPrompt.ts';
import { resolveRoleModel } from '../../models/roleModels.ts';
import { envText } from '../../shared/env.ts';
import { asUserId } from '../../shared/ids.ts';
import { askPhone, outcomeOf } from '../phone/askPhone.ts';
import { ENGINEER_PERSONA, ROLE_QUESTIONS } from '../phone/roleQuestions.ts';
import { snapshotMemory } from '../sources/memoryCopy.ts';
import { assertKnownUser, findMemory } from '../sources/memoryTarget.ts';
import { readList, runCommand } from '../toolkit/commandLine.ts';
import { chosenQuestions, openPaidBench } from '../toolkit/paidBench.ts';
import { runCells } from '../toolkit/runCells.ts';

/** The evening after the last meeting in the test world. */
const AT = '2026-10-06T15:30:00.000Z';

await runCommand({
  path: import.meta.filename,
  about: `Does the phone serve colleagues who aren't engineers? Asks a memory their questions twice, as an
engineer and in their own role. Nothing is scored: you compare the answers yourself. Needs a Google
key in GOOGLE_API_KEY. Its options are environment variables:
  ROLE_STORE_COPY   the memory's store.db, such as the one from standins/testWorld/writeTestWorld.ts; required
  ROLE_OUT_DIR      folder for results.jsonl; required
  ROLE_BUDGET_USD   maximum total cost (8)
  ROLE_ARMS         engineer,role
  ROLE_ONLY         only these questions, such as N1,T6
  ROLE_USER_ID      whose memory it is, if the memory doesn't say`,
  flags: {},
  failure: '[role] failed:',
  async run() {
    const { env } = process;
    // "This week" must not depend on the machine.
    env['TZ'] = 'Europe/Oslo';
    const path = envText(env, 'ROLE_STORE_COPY');
    if (!path || !envText(env, 'ROLE_OUT_DIR')) {
      throw new Error('ROLE_STORE_COPY and ROLE_OUT_DIR required');
    }
    const defaultPrompt = buildMobileAnswerSystemPrompt();
    // The role arm swaps this line for another persona, and `replace` returns the text unchanged
    // if it finds nothing. Both arms would then ask with the same prompt, and the money would buy
    // a comparison of nothing.
    if (!defaultPrompt.includes(ENGINEER_PERSONA)) {
      throw new Error('persona line moved — update ENGINEER_PERSONA');
    }
    const model = resolveRoleModel('cardChat', env, 'google');
    // The 8 is the budget in dollars if the environment sets none.
    const { apiKey, budget, results } = openPaidBench('ROLE', 8, [model]);
    const target = findMemory(path, asUserId(envText(env, 'ROLE_USER_ID')));
    // The user is checked before the snapshot, so a memory whose owner isn't known stops the run
    // before any question is paid for.
    assertKnownUser(target);
    const memory = await snapshotMemory(target);
    const arms = readList(envText(env, 'ROLE_ARMS') ?? 'engineer,role');
    console.log(
      `[role] model=${model} budget=$${budget.limitUsd.toFixed(4)} arms=${arms.join(',')}`,
    );
    // Each question is followed by its arms: N1 with the default arms gives N1/engineer and then
    // N1/role.
    await runCells(
      chosenQuestions('ROLE_ONLY', ROLE_QUESTIONS).flatMap((asked) =>
        arms.map((arm) => ({ ...asked, arm })),
      ),
      async ({ id, question, asker, arm }) => {
        // The system prompt is the one thing that should differ between the arms. Both get the
        // asker's name as the user's name further down, so a difference in the answers can be put
        // down to the persona.
        const systemPrompt =
          arm === 'role' ? defaultPrompt.replace(ENGINEER_PERSONA, asker.persona) : defaultPrompt;
        // The brief's date is the day of `AT`, here 2026-10-06, so the questions see the same day
        // whenever the tool runs. The arm is part of the id to keep the two askings of a question
        // apart.
        const asked = { id: `role-${id}-${arm}`, at: AT, question, briefDate: AT.slice(0, 10) };
        // One arm's notes must not reach the other.
        const result = await memory.withCopy((copy) =>
          askPhone(asked, {
            budget,
            model,
            apiKey,
            role: 'cardChat',
            systemPrompt,
            meetings: { ...copy, userName: asker.name },
          }),
        );
        const { ok, turns, costUsd, wallMs, toolCalls } = result;
        const figures = { turns, costUsd, wallMs, toolCalls };
        // `line` is the full record for the results file, while `consoleLine` is a short sign of
        // progress; a missing number of turns shows as "?".
        return {
          ok,
          line: { id, arm, asker: asker.name, question, ...outcomeOf(result), ...figures },
          consoleLine: `${id}/${arm} ok=${ok} turns=${turns ?? '?'} tools=${toolCalls.length} cost=$${costUsd.toFixed(4)}`,
        };
      },
      { prefix: 'role', budget, results },
    );
  },
});
