/** Full name of the tool that reads web pages in the engineer's own browser. */
export const BROWSE_TOOL_NAME = 'mcp__kelvo__browse_business_tool';
