import { composeArchitectureHead } from '../../core/context/architectureHead.ts';
import { getProjectMemory } from '../../data/memory/projectMemory.ts';
import { type BridgeEventLike, shapeUpcomingMeetings } from '../../data/outlookBridge/shaping.ts';
import { resolveRoleModel } from '../../models/roleModels.ts';
import { answerText, askPhone, outcomeOf, spokenQuestion } from '../phone/askPhone.ts';
import { BRIEF_CHECKS } from '../refinement/refinementChecks.ts';
import { ENGINEER, REPO_NAME, TIME_ZONE } from '../refinement/refinementMeeting.ts';
import { openRefinementSources } from '../refinement/refinementSources.ts';
import { TICKET } from '../refinement/refinementTicket.ts';
import { seedTestWorldStore } from '../sources/seedTestWorld.ts';
import { runCommand } from '../toolkit/commandLine.ts';
import { chosenQuestions, openPaidBench, repetitions } from '../toolkit/paidBench.ts';
import { runCells } from '../toolkit/runCells.ts';

/** A quarter to nine on the day of the refinement. */
const AT = '2026-10-07T21:45:00.000Z';

const QUESTIONS = [
  { id: 'Q1', question: `Brief me on ${TICKET.key} and ${TICKET.siblingKey}.` },
  { id: 'Q2', question: `Brief me on ${TICKET.key}.` },
  // A direct question: can the model look into the code at all?
  { id: 'Q3', question: 'Is the quick-view product API wired up in our storefront yet?' },
] as const;

const meeting = (title: string, startAt: string, endAt: string, bodyPreview = '') =>
  ({
    title,
    startAt,
    endAt,
    bodyPreview,
    isAllDay: false,
    isOnlineMeeting: true,
    onlineMeetingUrl: 'https://meet.kelvo.example/storefront',
    seriesMasterId: `s-${title}`,
    organizerEmail: 'priya@kelvo.example',
  }) satisfies BridgeEventLike;

const CALENDAR = [
  meeting('Storefront stand-up', '2026-10-07T22:15:00.000Z', '2026-10-07T22:30:00.000Z'),
  meeting(
    'Storefront refinement',
    '2026-10-07T23:00:00.000Z',
    '2026-10-08T00:00:00.000Z',
    'Weekly refinement of upcoming stories.',
  ),
  meeting('Zarn / Priya', '2026-10-08T04:00:00.000Z', '2026-10-08T04:30:00.000Z'),
];

await runCommand({
  path: import.meta.filename,
  about: `Does the phone's briefing before a refinement meeting find what is wrong with a story? Asks about
the test world's story, using its tracker, wiki, meetings and code. Needs a Google key in
GOOGLE_API_KEY, and the work tools' credentials in KELVO_AB_CREDS_FILE (for the stand-ins:
standins/testWorld/workTools.json). Its options are environment variables:
  RF_OUT_DIR      folder for results.jsonl; required
  RF_BUDGET_USD   maximum total cost (1)
  RF_REPS         how often each question is asked (3)
  RF_ONLY         only these questions, such as Q3
  RF_REPO         the storefront repository, from standins/testWorld/writeTestWorld.ts`,
  flags: {},
  failure: '[rf] failed:',
  async run() {
    process.env['TZ'] = TIME_ZONE;
    const model = resolveRoleModel('conversationAnswer', process.env, 'google');
    const { apiKey, budget, results } = openPaidBench('RF', 1, [model]);
    const reps = repetitions('RF_REPS');
    const { sources, services } = await openRefinementSources('RF_REPO');
    const calendarSnapshot = JSON.stringify(shapeUpcomingMeetings(CALENDAR, new Date(AT)));
    console.log(
      `[rf] model=${model} budget=$${budget.limitUsd.toFixed(4)} reps=${reps.length} jira=${services.join(',')}`,
    );
    await runCells(
      chosenQuestions('RF_ONLY', QUESTIONS).flatMap((asked) =>
        reps.map((rep) => ({ ...asked, rep })),
      ),
      async ({ id, question, rep }) => {
        const memory = await seedTestWorldStore({ ...ENGINEER, now: AT });
        const memoryHead = composeArchitectureHead({
          repoDigest: undefined,
          projectMemory: getProjectMemory(memory.store),
          maxChars: 24_000,
        });
        const result = await askPhone(spokenQuestion(`rf-${id}-${rep}`, question, AT), {
          budget,
          model,
          apiKey,
          sources,
          meetings: memory,
          warmed: {
            userName: ENGINEER.userName,
            memoryHead,
            repoManifest: `${REPO_NAME} · main · the parts shop’s web storefront, with its checkout and rewards banner · Jira WEB`,
            calendarSnapshot,
            calendarSnapshotAt: AT,
          },
        });
        memory.db.close();
        const { ok, answer, toolCalls, turns, costUsd, wallMs } = result;
        const text = answer && answerText(answer);
        const checks = Object.fromEntries(
          text === undefined
            ? []
            : Object.entries(BRIEF_CHECKS).map(([name, check]) => [name, check(text)]),
        );
        const calls = toolCalls.map(({ tool, args }) => ({ tool, args }));
        const figures = { turns, costUsd, wallMs, model };
        return {
          ok,
          line: { id, rep, question, ...outcomeOf(result), checks, calls, ...figures },
          consoleLine: `${id}/${rep} ok=${ok} calls=${calls.map(({ tool }) => tool).join(',')} ${JSON.stringify(checks)} $${costUsd.toFixed(4)}`,
        };
      },
      { prefix: 'rf', budget, results },
    );
  },
});
