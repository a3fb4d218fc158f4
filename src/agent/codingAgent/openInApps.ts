/** The engineer's own tools, in which a session's folder can be opened. */
export const OPEN_IN_APPS = ['vscode', 'claude', 'finder'] as const;
export type OpenInApp = (typeof OPEN_IN_APPS)[number];
