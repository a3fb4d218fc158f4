/** What a tool's implementation gives back. Implementations never throw. */
export interface ToolResult {
  readonly ok: boolean;
  /** Written for the model; on failure it says what to do instead. */
  readonly text: string;
  /** Upper case and free of content, `JIRA_NOT_CONFIGURED` for example. */
  readonly errorCode?: string;
  readonly resultCount?: number;
  /** An image for the model, in base64. */
  readonly media?: { readonly data: string; readonly mimeType: string };
}
