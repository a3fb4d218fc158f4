import { runTools } from '../../core/run/runTools.ts';
import type { ToolRun, ToolRunResult } from '../../core/run/toolRun.ts';
import { shortToolName } from '../../core/tools/toolTypes.ts';
import { sumOfUsage } from '../../models/pricing.ts';
import { withCost } from '../../shared/llmErrors.ts';

/** Asks once more, this time only for the card, after a run has ended without one. */
export async function askForCard(run: ToolRun, ended: ToolRunResult): Promise<ToolRunResult> {
  const said = ended.text && ` You have said: "${ended.text}" Nobody has seen that.`;
  const last = await runTools({
    ...run,
    userPrompt: `${run.userPrompt}\n\nThe time to look things up is over.${said} Call \`${run.terminalTool}\` now, with the best answer that you have.`,
    tools: run.tools.filter(({ name }) => shortToolName(name) === run.terminalTool),
    // One for the card, and one for what the model says after it.
    maxTurns: 2,
  }).catch((failure: Error) => {
    throw withCost(failure);
  });
  const numTurns = ended.numTurns + last.numTurns;
  return { ...last, numTurns, usage: sumOfUsage(ended.usage, last.usage) };
}
