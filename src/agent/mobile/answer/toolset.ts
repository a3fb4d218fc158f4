/*
 * Decides which tools an answer is offered and how often it may use them. The groups for mobile
 * answers are narrowed to those available, and the registry turns them into names. Separately,
 * createAnswerBudgets makes counters that wrap the tools, so it has to be called anew for each
 * answer.
 */
import type { CredentialSource } from '../../../core/connectors/connectorDeps.ts';
import { type CallBudget, createCallBudget } from '../../../core/run/callBudget.ts';
import { BROWSE_TOOL_NAME } from '../../../core/tools/browseToolName.ts';
import { offeredToolNames, type ToolGroup } from '../../../core/tools/registry.ts';
import { type KelvoTool, shortToolName } from '../../../core/tools/toolTypes.ts';
import { type Env, envLeadingInteger } from '../../../shared/env.ts';
import { BROWSE_CALLS_PER_ANSWER } from '../../browse/browseTool.ts';
import { EMIT_MOBILE_ANSWER_TOOL } from '../prompts/systemPrompt.ts';
import { MOBILE_ANSWER_TOOL_GROUPS } from '../toolGroups.ts';

export function isAnswerTool(name: string): boolean {
  return shortToolName(name) === EMIT_MOBILE_ANSWER_TOOL;
}

/** Returns the full names of the tools that can work now. Offering one that can't would cost a turn. */
export function offeredTools(
  available: Readonly<Partial<Record<ToolGroup, boolean>>>,
  keyStore: CredentialSource | undefined,
): string[] {
  // A group that the caller doesn't mention counts as available; only an explicit false removes
  // it.
  const groups = MOBILE_ANSWER_TOOL_GROUPS.filter((group) => available[group] ?? true);
  return offeredToolNames(groups, keyStore);
}

/** How often one answer may search and browse. */
export interface AnswerBudgets {
  readonly search: CallBudget;
  wrap(tool: KelvoTool): KelvoTool;
}

export function createAnswerBudgets(env: Env): AnswerBudgets {
  const limit = (name: string): number | undefined => {
    // Unset, zero and negative values all give undefined, so 0 can't be used to forbid searching.
    const calls = envLeadingInteger(env, name) ?? 0;
    return calls > 0 ? calls : undefined;
  };
  const search = createCallBudget({
    hardLimit: limit('KELVO_SEARCH_HARD_LIMIT'),
    softLimit: limit('KELVO_SEARCH_SOFT_LIMIT'),
  });
  const browse = createCallBudget({
    hardLimit: BROWSE_CALLS_PER_ANSWER,
    budgetedTools: new Set([BROWSE_TOOL_NAME]),
    softCapTools: new Set(),
  });
  // The browse budget is the outer wrapper, so it handles a call before the search budget does.
  return { search, wrap: (tool) => browse.wrap(search.wrap(tool)) };
}
