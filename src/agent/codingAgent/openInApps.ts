/** The engineer's own tools that can open a session's folder. */
export const OPEN_IN_APPS = ['vscode', 'claude', 'finder'] as const;
export type OpenInApp = (typeof OPEN_IN_APPS)[number];
