import { errorText } from '../../../shared/errors.ts';
import { cutText } from '../../../shared/text.ts';
import { resultText, shortToolName, type ToolContentResult } from '../../tools/toolTypes.ts';
import type { ToolLoopRequest } from '../contracts.ts';
import type { ModelTurn, RequestedCall } from './conversation.ts';
import type { LiveRun } from './reportRun.ts';
import type { ToolCallOutcome } from './runReport.ts';

/**
 * Runs the model's calls and returns what it reads about them. An unknown tool, a denial and a failing
 * tool produce answers too; only a gate that throws makes a call fail. From `lastTurn` on, the answers
 * ask the model to finish.
 */
export function createToolCaller<Turn extends ModelTurn>(
  { tools, forcedTerminalTool }: ToolLoopRequest,
  { state, report, gate, onDelivery }: LiveRun<Turn>,
  lastTurn: number,
): (call: RequestedCall) => Promise<ToolContentResult> {
  const toolByShortName = new Map(tools.map((tool) => [shortToolName(tool.name), tool]));
  const demand = forcedTerminalTool
    ? `Deliver your final output now by calling the ${forcedTerminalTool} tool.`
    : 'Answer now with what you have.';
  const endIsDue = {
    type: 'text',
    text: `\n\n[Kelvo: your steps are used up. ${demand}]`,
  } as const;

  const run = async (call: RequestedCall): Promise<ToolContentResult> => {
    const startedAt = Date.now();
    report.logCall(call);
    const tool = toolByShortName.get(call.name);
    const name = tool?.name ?? inventedName(call.name);
    const trace = (outcome: ToolCallOutcome): Promise<void> =>
      report.emitToolTrace(name, state.numTurns, Date.now() - startedAt, outcome);
    const refuse = async (text: string, errorCode: string): Promise<ToolContentResult> => {
      await trace({ ok: false, errorCode });
      return { content: [{ type: 'text', text }], isError: true };
    };

    if (!tool) {
      const text = `Error: unknown tool "${call.name}" — not found in tool registry`;
      return refuse(text, 'UNKNOWN_TOOL');
    }
    let { args } = call;
    if (tool.gated) {
      const verdict = await gate(tool.name, args);
      if (verdict.behavior === 'deny') return refuse(verdict.message, 'DENIED');
      args = verdict.updatedInput;
    }
    let result: ToolContentResult;
    try {
      result = withinLimit(await tool.execute(args));
      // This counts even if the result is a rejection: a rejected delivery ends the run like any other.
      if (call.name === forcedTerminalTool) onDelivery();
      report.logResult(call, resultText(result), result);
    } catch (failure) {
      return refuse(`Error: ${errorText(failure)}`, 'EXEC_ERROR');
    }
    const { isError = false, errorCode, resultCount } = result;
    await trace({ ok: !isError, errorCode, resultCount });
    return result;
  };

  return async (call) => {
    const result = await run(call);
    if (state.numTurns < lastTurn || state.terminalToolCalled) return result;
    return { ...result, content: [...result.content, endIsDue] };
  };
}

/**
 * A thread or a list of comments can be endless, and every later request would include it. Above about
 * 50,000 characters, the agent SDK passes its model the path of a file instead of the text.
 */
const MAX_TEXT_LENGTH = 45_000;

function withinLimit(result: ToolContentResult): ToolContentResult {
  const content = result.content.map((block) => {
    if (block.type !== 'text' || block.text.length <= MAX_TEXT_LENGTH) return block;
    const left = block.text.length - MAX_TEXT_LENGTH;
    const text = `${cutText(block.text, MAX_TEXT_LENGTH)}\n[Cut here: ${left} more characters.]`;
    return { ...block, text };
  });
  return { ...result, content };
}

/**
 * A name that the model made up may quote the meeting, so telemetry gets it only if it looks like a
 * tool's name.
 */
function inventedName(name: string): string {
  return /^[A-Za-z_]\w{0,39}$/.test(name) ? name : 'invented';
}
