import type { ToolGroup } from '../../core/tools/registry.ts';

/**
 * What an answer on the phone may be based on. Its tools, their approval and the notes all follow from
 * this.
 */
export const MOBILE_ANSWER_TOOL_GROUPS = [
  'calendar',
  'meetings',
  'repo',
  'connector',
  'memory',
  'mobileAnswer',
  'browse',
  'codingAgent',
] as const satisfies readonly ToolGroup[];
