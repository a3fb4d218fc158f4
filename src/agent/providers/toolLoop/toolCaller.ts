import { failureText } from '../../../shared/failureText.ts';
import { maskSecrets } from '../../../shared/maskSecrets.ts';
import { type KelvoTool, shortToolName, type ToolContentResult } from '../../tools/toolTypes.ts';
import type { GateFn } from '../contracts.ts';
import type { RequestedCall } from './conversation.ts';
import type { RunReport, ToolCallOutcome } from './runReport.ts';

export interface CallReply {
  /** What the model reads. */
  readonly text: string;
  /** The tool ran to its end, whatever its result says. */
  readonly completed: boolean;
}

/**
 * Runs the calls that a model makes. No such tool, a denial and a failing tool are all answered to
 * the model; only a gate that throws makes a call fail.
 */
export function createToolCaller(tools: readonly KelvoTool[], gate: GateFn, report: RunReport) {
  const toolByShortName = new Map(tools.map((tool) => [shortToolName(tool.name), tool]));

  return async (call: RequestedCall, turnIndex: number): Promise<CallReply> => {
    const startedAt = Date.now();
    report.logCall(call);
    const tool = toolByShortName.get(call.name);
    const reply = async (
      text: string,
      outcome: ToolCallOutcome,
      completed = false,
    ): Promise<CallReply> => {
      const name = tool?.name ?? inventedName(call.name);
      await report.emitToolTrace(name, turnIndex, Date.now() - startedAt, outcome);
      return { text, completed };
    };

    if (!tool) {
      const text = `Error: unknown tool "${call.name}" — not found in tool registry`;
      return reply(text, { ok: false, errorCode: 'UNKNOWN_TOOL' });
    }
    let { args } = call;
    if (tool.gated) {
      const verdict = await gate(tool.name, args);
      if (verdict.behavior === 'deny') {
        return reply(verdict.message, { ok: false, errorCode: 'DENIED' });
      }
      args = verdict.updatedInput;
    }
    let completed = false;
    let text: string;
    let result: ToolContentResult;
    try {
      result = await tool.execute(args);
      completed = true;
      text = result.content.map((block) => (block.type === 'text' ? block.text : '')).join('');
    } catch (failure) {
      const why = `Error: ${maskSecrets(failureText(failure))}`;
      return reply(why, { ok: false, errorCode: 'EXEC_ERROR' }, completed);
    }
    const { isError = false, errorCode, resultCount } = result;
    const outcome = { ok: !isError, errorCode, resultCount };
    report.logResult(call, text, outcome);
    return reply(text, outcome, completed);
  };
}

/** A name that the model made up may quote the meeting: telemetry gets it only if it looks like one. */
function inventedName(name: string): string {
  return /^[A-Za-z_]\w{0,39}$/.test(name) ? name : 'invented';
}
