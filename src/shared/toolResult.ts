/** What a tool's implementation returns. Implementations never throw. */
export interface ToolResult {
  readonly ok: boolean;
  /** Written for the model. After a failure, it says what to do instead. */
  readonly text: string;
  /** In upper case and free of content, for example `JIRA_NOT_CONFIGURED`. */
  readonly errorCode?: string;
  readonly resultCount?: number;
  /** An image for the model, in base64. */
  readonly media?: { readonly data: string; readonly mimeType: string };
}
