import { REGISTRY_TOOL_NAMES_BY_GROUP, type ToolGroup } from '../../core/tools/registry.ts';

/** What the chat may call. A group that is added here is offered, and allowed without asking. */
export const CHAT_TOOL_GROUPS = [
  'calendar',
  'meetings',
  'repo',
  'connector',
  'handoff',
] as const satisfies readonly ToolGroup[];

/** All groups except those that write. */
export const CHAT_AUTO_APPROVE_GROUPS = CHAT_TOOL_GROUPS.filter((group) => group !== 'handoff');

/** Full names, including those of work tools that aren't connected. */
export const ALLOWED_TOOLS: readonly string[] = CHAT_AUTO_APPROVE_GROUPS.flatMap(
  (group) => REGISTRY_TOOL_NAMES_BY_GROUP[group],
);
