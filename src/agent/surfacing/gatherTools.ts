import type { CredentialSource } from '../../core/connectors/connectorDeps.ts';
import type { RegisteredToolName } from '../../core/tools/definitions/access.ts';
import { offeredToolNames, type ToolGroup } from '../../core/tools/registry.ts';

const SURFACING_TOOL_GROUPS = [
  'meetings',
  'repo',
  'connector',
  'surfacing',
] as const satisfies readonly ToolGroup[];

/**
 * Too slow for a card, or already covered by the start of the prompt. Every turn includes the
 * definition of each tool.
 */
const SURFACING_WITHHELD_TOOLS: ReadonlySet<string> = new Set<RegisteredToolName>([
  'mcp__kelvo__list_figma_frame_candidates',
  'mcp__kelvo__get_figma_comments',
  'mcp__kelvo__render_figma_frame',
  'mcp__kelvo__slack_read_thread',
  'mcp__kelvo__get_my_jira_projects',
  'mcp__kelvo__get_my_confluence_spaces',
]);

/** Returns the full names of the tools that a gather offers now. */
export function surfacingBeltToolNames(keyStore: CredentialSource | undefined): string[] {
  return offeredToolNames(SURFACING_TOOL_GROUPS, keyStore).filter(
    (name) => !SURFACING_WITHHELD_TOOLS.has(name),
  );
}
