/*
 * Tests whether a meeting that changes a decision also changes what the project memory says and
 * what the phone then answers. Each repetition seeds a new world with last week's notes, runs the
 * enrichment on this week's transcript, and checks the resulting memory. The text composed from
 * that memory is then handed to the phone question, so the answer rests on what the enrichment
 * left behind. One budget is shared by both steps and by all repetitions.
 */
import { runMeetingEnrichment } from '../../agent/enrichment/runEnrichment.ts';
import { composeArchitectureHead } from '../../core/context/architectureHead.ts';
import { createGoogleCompleteFromClient } from '../../core/providers/google/complete.ts';
import { resolveEnrichmentModel } from '../../core/run/enrichmentLlm.ts';
import { DEFAULT_BUNDLE } from '../../data/config/builtInBundle.ts';
import { composeEnrichmentPrompts } from '../../data/config/enrichmentPrompts.ts';
import { getProjectMemory } from '../../data/memory/projectMemory.ts';
import { envText } from '../../shared/env.ts';
import type { MeetingId } from '../../shared/ids.ts';
import { answerText, askPhone, spokenQuestion } from '../phone/askPhone.ts';
import { openConsultBench, TIME_ZONE } from '../phone/consultBench.ts';
import {
  ASKED_AT,
  checkAnswer,
  checkMemory,
  ENGINEER,
  PARTICIPANTS,
  QUESTION,
  transcriptOf,
  WEEK_1,
  WEEK_1_NOTES,
  WEEK_2,
} from '../phone/curationWorld.ts';
import { seedWorld } from '../sources/seedTestWorld.ts';
import { runCommand } from '../toolkit/commandLine.ts';
import { repetitions } from '../toolkit/paidBench.ts';
import { runCells } from '../toolkit/runCells.ts';

/**
 * Shared by the seeding and the enrichment, so that both work for the same user.
 */
const USER = { userId: 'bench-user', userName: ENGINEER } as const;
const MEETING_ID: MeetingId = 'week2';

await runCommand({
  path: import.meta.filename,
  about: `Does this week's decision replace last week's? Writes up a meeting that changes a decision, looks at
the project memory, and asks about it from the phone. Needs a Google key in GOOGLE_API_KEY. Its
options are environment variables:
  CM_OUT_DIR      folder for results.jsonl; required
  CM_BUDGET_USD   maximum total cost (1)
  CM_REPS         number of repetitions (3)
  CM_CASE         nochange: the meeting keeps the decision (change)`,
  flags: {},
  failure: '[cur] failed:',
  async run() {
    const { env } = process;
    // Set before the world is seeded or a question is asked, so that dates turned into local time
    // come out the same on any machine.
    env['TZ'] = TIME_ZONE;
    const name = envText(env, 'CM_CASE') ?? 'change';
    const reps = repetitions('CM_REPS');
    const enrichmentModel = resolveEnrichmentModel(env, 'google');
    // The enrichment model is named here as well because its calls go through the client of this
    // same budget.
    const { apiKey, model, budget, results } = openConsultBench(1, [enrichmentModel]);
    console.log(`[cur] enrich=${enrichmentModel} answer=${model} reps=${reps.length}`);
    await runCells(
      reps,
      async (rep) => {
        // Copies the notes and dates them to the first week, which makes them older than the
        // meeting that may replace them.
        const notes = WEEK_1_NOTES.map((note) => ({ ...note, notedAt: WEEK_1 }));
        const title = 'Release planning';
        const meeting = { id: MEETING_ID, title, startedAt: WEEK_2, lines: [] };
        const world = { meetings: [meeting], projectMemory: notes };
        // A new store for each repetition. With a shared one, the second repetition would start
        // from a memory that the first had already rewritten.
        const memory = await seedWorld(world, { ...USER, now: WEEK_2 });
        const { store } = memory;
        const { diag: enrichDiag } = await runMeetingEnrichment({
          ...USER,
          meetingId: MEETING_ID,
          transcript: transcriptOf(name),
          participants: PARTICIPANTS,
          store,
          llm: createGoogleCompleteFromClient(budget.client, enrichmentModel),
          prompts: composeEnrichmentPrompts(DEFAULT_BUNDLE),
        });
        const known = { case: name, rep, enrichDiag };
        if (enrichDiag.stage !== 'ok') {
          // The memory hasn't changed, which would look as if the decision had rightly been kept.
          memory.db.close();
          const { stage, error = '?' } = enrichDiag;
          return { ok: false, line: known, consoleLine: `rep${rep} FAILED at ${stage}: ${error}` };
        }

        // Read from the store only after the enrichment has succeeded, since that is what may have
        // changed it.
        const projectMemory = getProjectMemory(store);
        const head = composeArchitectureHead({ repoDigest: undefined, projectMemory });
        // The check gets both the stored memory and the composed text, because the phone is given
        // the text.
        const { written, checks } = checkMemory(projectMemory, head);
        const asked = await askPhone(spokenQuestion(`cur-${rep}`, QUESTION, ASKED_AT), {
          budget,
          model,
          apiKey,
          meetings: memory,
          warmed: { userName: ENGINEER, memoryHead: head },
        });
        // Must wait for the phone's answer, as the question is asked with this memory open.
        memory.db.close();
        // Stays undefined if there was no answer; the console line then shows the error code in
        // its place.
        const answer = asked.answer && checkAnswer(answerText(asked.answer));
        const spoken = asked.answer?.spokenAnswer ?? asked.errorCode;
        return {
          ok: asked.ok,
          line: { ...known, written, head, memory: checks, answer, spoken },
          consoleLine: `rep${rep} memory=${JSON.stringify(checks)} answer=${JSON.stringify(answer ?? asked.errorCode)}`,
        };
      },
      { prefix: 'cur', budget, results },
    );
  },
});
