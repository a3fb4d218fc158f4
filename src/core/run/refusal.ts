import type { ToolContentResult } from '../tools/toolTypes.ts';

/** What a call gets that never reached its tool. */
export function refusal(
  errorCode: string,
  text: string,
): ToolContentResult & { readonly ok: false } {
  return { content: [{ type: 'text', text }], ok: false, isError: true, errorCode, resultCount: 0 };
}
