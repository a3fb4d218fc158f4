/** The connector tools of each service, by full name. */
export const CONNECTOR_TOOLS_BY_SERVICE = {
  figma: [
    'mcp__kelvo__list_figma_frame_candidates',
    'mcp__kelvo__get_figma_comments',
    'mcp__kelvo__render_figma_frame',
  ],
  slack: ['mcp__kelvo__slack_search', 'mcp__kelvo__slack_read_thread'],
  jira: [
    'mcp__kelvo__search_jira',
    'mcp__kelvo__get_jira_ticket',
    'mcp__kelvo__get_my_jira_projects',
  ],
  confluence: [
    'mcp__kelvo__search_confluence',
    'mcp__kelvo__get_confluence_page',
    'mcp__kelvo__get_my_confluence_spaces',
  ],
  brave: ['mcp__kelvo__web_search'],
} as const;

export type ConnectorService = keyof typeof CONNECTOR_TOOLS_BY_SERVICE;
