import { bindTools } from '../../../core/run/bindTools.ts';
import type { RegisteredToolName } from '../../../core/tools/definitions/access.ts';
import { KELVO_TOOLS, REGISTRY_TOOL_NAMES_BY_GROUP } from '../../../core/tools/registry.ts';
import type { KelvoTool, RegistryDeps } from '../../../core/tools/toolTypes.ts';

/** Where a coding run may look things up, apart from its worktree. */
export const CODING_CONTEXT_TOOL_NAMES: ReadonlySet<string> = new Set<RegisteredToolName>([
  'mcp__kelvo__search_jira',
  'mcp__kelvo__get_jira_ticket',
  'mcp__kelvo__search_confluence',
  'mcp__kelvo__get_confluence_page',
  ...REGISTRY_TOOL_NAMES_BY_GROUP.meetings,
]);

/**
 * Returns the tools for one run. If a service isn't connected, its tools say so when they are called.
 */
export function codingContextTools(
  context: RegistryDeps,
  registry: readonly KelvoTool[] = KELVO_TOOLS,
): KelvoTool[] {
  return bindTools(registry, CODING_CONTEXT_TOOL_NAMES, context);
}
