/*
 * Binds the tools that one run may use and collects what the model delivers through them. Each
 * call passes the note guard and then the budgets before it reaches the tool, and its start and
 * end go to the report. Answer, notes and the sign that the run is over are shared by the closures
 * here, so each run needs its own set.
 */
import { bindTools } from '../../../core/run/bindTools.ts';
import { BROWSE_TOOL_NAME } from '../../../core/tools/browseToolName.ts';
import type { MobileAnswer } from '../../../core/tools/deliveries/mobileAnswer.ts';
import { KELVO_TOOLS } from '../../../core/tools/registry.ts';
import type { KelvoTool } from '../../../core/tools/toolTypes.ts';
import type { UnknownRecord } from '../../../shared/input.ts';
import { browseBusinessToolImpl } from '../../browse/browseTool.ts';
import { browseToolDescription } from '../../browse/toolDescription.ts';
import { MOBILE_ANSWER_WALL_CLOCK_CAP_MS } from '../answerPort.ts';
import type { AnswerReport } from './answerReport.ts';
import type { MobileAnswerDeps } from './mobileAnswerDeps.ts';
import { createNoteGuard } from './noteGuard.ts';
import type { AnswerBudgets } from './toolset.ts';

/** The tools of one run, and what the model delivered through them. */
interface AnswerTools {
  readonly tools: readonly KelvoTool[];
  /** Call this before each of the model's turns. */
  readonly onTurn: () => void;
  /**
   * Call this when nobody is waiting any more: it stops browsing. Returns what has been delivered so
   * far.
   */
  end(): { readonly answer: MobileAnswer | undefined; readonly notes: readonly string[] };
}

export function createAnswerTools(
  names: readonly string[],
  runId: string,
  budgets: AnswerBudgets,
  report: Pick<AnswerReport, 'onStart' | 'onEnd'>,
  { sources, browse, hooks, timeLimitMs = MOBILE_ANSWER_WALL_CLOCK_CAP_MS }: MobileAnswerDeps,
): AnswerTools {
  const notes: string[] = [];
  // A later delivery replaces an earlier one, while notes add up.
  let answer: MobileAnswer | undefined;
  let isOver = false;
  const isCancelled = (): boolean => isOver || hooks.isCancelled();
  // Counted from the creation of the tools, on a clock that changes of the system time don't
  // affect.
  const endsAt = performance.now() + timeLimitMs;
  const msLeft = (): number => endsAt - performance.now();
  const toolDeps = {
    ...sources,
    ...(browse && {
      browse: (args: UnknownRecord) =>
        browseBusinessToolImpl(args, {
          ...browse,
          parentRunId: runId,
          isCancelled,
          msLeft,
          onPermission: hooks.onPermission,
        }),
    }),
    onMobileAnswer: (delivered: MobileAnswer) => void (answer = delivered),
    onContextNote: ({ content }: { readonly content: string }) => void notes.push(content),
  };
  // Returns a copy for the browser tool, since the entries of `KELVO_TOOLS` are shared by all
  // runs.
  const describe = (tool: KelvoTool): KelvoTool =>
    browse && tool.name === BROWSE_TOOL_NAME
      ? { ...tool, description: browseToolDescription(browse.settings()) }
      : tool;
  const noteGuard = createNoteGuard();
  const tools = bindTools(KELVO_TOOLS, names, toolDeps, {
    wrap: (tool) => noteGuard.wrap(budgets.wrap(describe(tool))),
    onStart(tool) {
      report.onStart(tool);
      hooks.onToolStart(tool);
    },
    onEnd: report.onEnd,
  });
  return {
    tools,
    onTurn: noteGuard.onTurn,
    end() {
      // From now on `isCancelled` is true for browsing that is still under way, whatever the
      // phone's hook says.
      isOver = true;
      // The notes are copied, so a call that finishes late can't change what was returned.
      return { answer, notes: [...notes] };
    },
  };
}
