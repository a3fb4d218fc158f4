import type { ConnectorService, CredentialSource } from '../connectors/connectorDeps.ts';
import { connectedServices } from '../connectors/credentials.ts';
import type { RegisteredTool } from './defineTool.ts';
import { type RegisteredToolName, toolsOver } from './definitions/access.ts';
import { CONNECTOR_TOOLS } from './definitions/connectors.ts';
import { MEETING_TOOLS, recordContextNote } from './definitions/meetings.ts';
import { REPOSITORY_TOOLS } from './definitions/repositories.ts';
import {
  emitBriefing,
  emitCardReply,
  emitMobileAnswer,
  emitSurfacingCard,
} from './definitions/terminal.ts';
import {
  browseBusinessTool,
  getCodingSession,
  getUpcomingMeetings,
  HANDOFF_TOOLS,
} from './definitions/work.ts';
import type { KelvoTool } from './toolTypes.ts';

/** Grouped by purpose. A surface offers whole groups, in this order. */
const TOOLS_BY_GROUP = {
  calendar: [getUpcomingMeetings],
  repo: REPOSITORY_TOOLS,
  connector: CONNECTOR_TOOLS,
  handoff: HANDOFF_TOOLS,
  surfacing: [emitSurfacingCard],
  cardChat: [emitCardReply],
  briefing: [emitBriefing],
  meetings: MEETING_TOOLS,
  memory: [recordContextNote],
  mobileAnswer: [emitMobileAnswer],
  browse: [browseBusinessTool],
  codingAgent: [getCodingSession],
} as const satisfies Record<string, readonly RegisteredTool[]>;

export type ToolGroup = keyof typeof TOOLS_BY_GROUP;

/** Every tool that an agent run may call. Nothing about a tool is defined anywhere else. */
export const KELVO_TOOLS: readonly KelvoTool[] = Object.values(TOOLS_BY_GROUP).flat();

/** Full names, including those of work tools that aren't connected. Runs use `offeredToolNames`. */
export const REGISTRY_TOOL_NAMES_BY_GROUP: Readonly<
  Record<ToolGroup, readonly RegisteredToolName[]>
> = Object.fromEntries(
  Object.entries(TOOLS_BY_GROUP).map(([group, tools]) => [group, tools.map(({ name }) => name)]),
) as Record<ToolGroup, RegisteredToolName[]>;

/** Full names of the tools that use each service's credentials. */
export const CONNECTOR_TOOLS_BY_SERVICE: Readonly<
  Record<ConnectorService, readonly RegisteredToolName[]>
> = {
  figma: toolsOver('figma'),
  slack: toolsOver('slack'),
  jira: toolsOver('jira'),
  confluence: toolsOver('confluence'),
  brave: toolsOver('web'),
};

/**
 * Returns the full names of the tools that a run with these groups offers now. Of the work tools, only
 * those that are connected.
 */
export function offeredToolNames(
  groups: readonly ToolGroup[],
  keyStore: CredentialSource | undefined,
): RegisteredToolName[] {
  return groups.flatMap((group) =>
    group === 'connector'
      ? configuredConnectorToolNames(keyStore)
      : REGISTRY_TOOL_NAMES_BY_GROUP[group],
  );
}

/**
 * Returns the connector tools that can work now. Call it for each run: the others could only fail, and
 * the engineer may connect a service at any time.
 */
export function configuredConnectorToolNames(
  keyStore: CredentialSource | undefined,
): RegisteredToolName[] {
  return connectedServices(keyStore).flatMap((service) => CONNECTOR_TOOLS_BY_SERVICE[service]);
}
