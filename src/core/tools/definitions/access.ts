import type { SectionSource } from '../../../data/memory/card.ts';
import { shortToolName, TOOL_NAME_PREFIX } from '../toolTypes.ts';

/** Where tools look. A section of a card may name a source once the run has looked there. */
export type ToolSource =
  | Exclude<SectionSource, 'transcript' | 'screen' | 'inferred'>
  | 'calendar'
  | 'web'
  | 'browser'
  | 'codingSessions';

interface ToolAccess {
  /** Null for a tool that only writes or delivers. */
  readonly looksInto: ToolSource | null;
  /**
   * Which of its calls count towards a run's budget: none, all, or also those that find nothing. The
   * last is for searches that a model keeps rephrasing. When searching meetings, several empty results
   * are normal.
   */
  readonly limit: 'none' | 'calls' | 'callsAndMisses';
}

const ONLY_WRITES = { looksInto: null, limit: 'none' } as const;

/**
 * The part of each tool's definition that the window's page reads too, so it is separate from the code
 * that the tools run. A tool without a line here doesn't compile.
 */
export const TOOL_ACCESS = {
  get_upcoming_meetings: { looksInto: 'calendar', limit: 'none' },

  list_repositories: { looksInto: 'repo', limit: 'none' },
  grep: { looksInto: 'repo', limit: 'callsAndMisses' },
  glob: { looksInto: 'repo', limit: 'callsAndMisses' },
  read_file: { looksInto: 'repo', limit: 'none' },
  git_log: { looksInto: 'repo', limit: 'none' },
  get_compact_repo_map: { looksInto: 'repo', limit: 'none' },

  list_figma_frame_candidates: { looksInto: 'figma', limit: 'callsAndMisses' },
  get_figma_comments: { looksInto: 'figma', limit: 'none' },
  render_figma_frame: { looksInto: 'figma', limit: 'none' },
  slack_search: { looksInto: 'slack', limit: 'callsAndMisses' },
  slack_read_thread: { looksInto: 'slack', limit: 'none' },
  search_jira: { looksInto: 'jira', limit: 'callsAndMisses' },
  get_jira_ticket: { looksInto: 'jira', limit: 'none' },
  get_my_jira_projects: { looksInto: 'jira', limit: 'none' },
  search_confluence: { looksInto: 'confluence', limit: 'callsAndMisses' },
  get_confluence_page: { looksInto: 'confluence', limit: 'none' },
  get_my_confluence_spaces: { looksInto: 'confluence', limit: 'none' },
  web_search: { looksInto: 'web', limit: 'callsAndMisses' },

  search_past_meetings: { looksInto: 'archive', limit: 'calls' },
  get_meeting_detail: { looksInto: 'archive', limit: 'none' },
  list_recent_meetings: { looksInto: 'archive', limit: 'none' },
  search_transcript: { looksInto: 'archive', limit: 'calls' },
  list_action_items: { looksInto: 'archive', limit: 'none' },

  record_context_note: { looksInto: 'memory', limit: 'none' },
  // The phone's answers count these calls themselves.
  browse_business_tool: { looksInto: 'browser', limit: 'none' },
  get_coding_session: { looksInto: 'codingSessions', limit: 'none' },

  write_handoff: ONLY_WRITES,
  update: ONLY_WRITES,
  emit_surfacing_card: ONLY_WRITES,
  emit_card_reply: ONLY_WRITES,
  emit_briefing: ONLY_WRITES,
  emit_mobile_answer: ONLY_WRITES,
} as const satisfies Record<string, ToolAccess>;

/** The short name of a tool that has declared where it looks. */
export type ShortToolName = keyof typeof TOOL_ACCESS;

/** Its full name. */
export type RegisteredToolName = `${typeof TOOL_NAME_PREFIX}${ShortToolName}`;

const ACCESS_BY_NAME: ReadonlyMap<string, ToolAccess> = new Map(Object.entries(TOOL_ACCESS));

/** Returns where the tool looks, by its short or full name. */
export function sourceOfTool(name: string): ToolSource | undefined {
  return ACCESS_BY_NAME.get(shortToolName(name))?.looksInto ?? undefined;
}

/** Returns the full names of the tools that look there. */
export function toolsOver(source: ToolSource | SectionSource): RegisteredToolName[] {
  return toolsWhere(({ looksInto }) => looksInto === source);
}

/** Returns the full names of the tools with this limit. */
export function toolsLimitedBy(requestedLimit: ToolAccess['limit']): RegisteredToolName[] {
  return toolsWhere(({ limit }) => limit === requestedLimit);
}

function toolsWhere(holds: (access: ToolAccess) => boolean): RegisteredToolName[] {
  return (Object.keys(TOOL_ACCESS) as ShortToolName[])
    .filter((name) => holds(TOOL_ACCESS[name]))
    .map((name) => `${TOOL_NAME_PREFIX}${name}` as const);
}
