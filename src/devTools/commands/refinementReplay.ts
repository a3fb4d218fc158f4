/*
 * Replays a scripted meeting several times while editing a real ticket in the sandbox tracker, and
 * records whether each contradiction and its correction were noticed. Each replay puts the ticket
 * into its contradictory state, runs the steps, and condenses them into a summary that decides
 * whether the repetition succeeded. One budget and one ticket are shared by all repetitions, and
 * the ticket is restored once, after the last of them or when the run is cut short.
 */
import { resolveRoleModel } from '../../models/roleModels.ts';
import { envSwitch } from '../../shared/env.ts';
import { summarize } from '../refinement/refinementChecks.ts';
import { TIME_ZONE } from '../refinement/refinementMeeting.ts';
import { openRefinementSources } from '../refinement/refinementSources.ts';
import { AC_BEFORE } from '../refinement/refinementTicket.ts';
import { type RefinementStep, replayMeeting } from '../refinement/replayMeeting.ts';
import { openSandboxTicket } from '../refinement/sandboxTicket.ts';
import { runCommand, withCleanUp } from '../toolkit/commandLine.ts';
import { openPaidBench, repetitions } from '../toolkit/paidBench.ts';
import { runCells } from '../toolkit/runCells.ts';

await runCommand({
  path: import.meta.filename,
  about: `Does Kelvo notice during a meeting that two stories contradict each other, and that one of them is
then corrected on screen? Replays the test world's refinement meeting and changes its ticket in the
sandbox tracker meanwhile. Needs a Google key in GOOGLE_API_KEY, and the sandbox's credentials in
KELVO_AB_CREDS_FILE (for the stand-ins: standins/testWorld/sandboxTools.json). Its options are
environment variables:
  RR_OUT_DIR      folder for results.jsonl; required
  RR_BUDGET_USD   maximum total cost (1)
  RR_REPS         how often the meeting is replayed (3)
  RR_PREP         1: the engineer has already asked the phone about the ticket
  RR_REPO         the storefront repository, from standins/testWorld/writeTestWorld.ts
Run only one at a time: they would all change the same ticket.`,
  flags: {},
  failure: '[rr] failed:',
  async run() {
    const { env } = process;
    // Set before the sources are opened and the meeting is replayed, so that local times are
    // worked out in the meeting's zone.
    env['TZ'] = TIME_ZONE;
    const model = resolveRoleModel('surfacingGather', env, 'google');
    const detectModel = resolveRoleModel('surfacingDetect', env, 'google');
    // The 1 is the budget in dollars if RR_BUDGET_USD isn't set.
    const { apiKey, budget, results } = openPaidBench('RR', 1, [model, detectModel]);
    const reps = repetitions('RR_REPS');
    const { sources, jiraCreds } = await openRefinementSources('RR_REPO');
    const ticket = openSandboxTicket(jiraCreds);
    const isBriefed = envSwitch(env, 'RR_PREP');
    console.log(
      `[rr] gather=${model} detect=${detectModel} budget=$${budget.limitUsd.toFixed(4)} reps=${reps.length} prep=${isBriefed}`,
    );
    const engine = {
      provider: 'google',
      model,
      // If another model replaced an unknown one, it would be measured under the wrong name.
      fallbackModel: model,
      apiKey,
      googleClient: budget.client,
    } as const;
    const replay = async (rep: number) => {
      // An earlier repetition may have left the corrected text behind, and then there would be no
      // contradiction to find. It is awaited so that a failed edit ends the run before any model
      // is paid for.
      await ticket.edit(AC_BEFORE);
      const steps = await replayMeeting({
        engine,
        detectModel,
        budget,
        sources,
        ticket,
        rep,
        isBriefed,
        // Prints each step as it finishes, so a long replay shows its progress before the summary.
        onStep: (step) => console.log(`[rr] r${rep} ${describe(step)}`),
      });
      const summary = summarize(steps);
      // Success depends on failedSteps being absent, not on its being empty, so summarize must
      // leave it out if every step worked. The steps are saved beside the summary, so a surprising
      // result can be traced.
      return {
        ok: !('failedSteps' in summary),
        line: { ...summary, prep: isBriefed, steps, gather: model, detect: detectModel },
        consoleLine: `r${rep} SUMMARY ${JSON.stringify(summary)}`,
      };
    };
    // The clean-up surrounds all repetitions, so three replays lead to one restoration. restore is
    // passed as a bare function and therefore mustn't depend on its this.
    const areAllRun = await withCleanUp(
      () => runCells(reps, replay, { prefix: 'rr', budget, results }),
      ticket.restore,
    );
    // Also means that the ticket has been restored.
    if (!areAllRun) console.log(`[rr] DONE total=$${budget.spentUsd().toFixed(4)}`);
  },
});

/**
 * Puts a whole step on one console line. A step 3 with an edit starts with "s3 (EDIT)"; a dash
 * stands for no card or nothing superseded, and the error code appears only on failure.
 */
function describe(step: RefinementStep): string {
  // JSON.stringify escapes line breaks in a title, which would otherwise split the line, and its
  // quotes tell a card titled "-" from no card.
  const title = step.title === null ? '-' : JSON.stringify(step.title);
  return `s${step.step}${step.edit ? ' (EDIT)' : ''} prepInPrompt=${step.prepInPrompt} detected=${step.detected} card=${title} sup=${step.supersedes ?? '-'} contra=${step.contradiction} res=${step.resolved} g3=${step.g3} tools=${step.tools.join(',')} $${step.costUsd.toFixed(4)}${step.ok ? '' : ` FAILED ${step.errorCode ?? ''}`}`;
}
