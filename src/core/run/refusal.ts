import type { ToolContentResult } from '../tools/toolTypes.ts';

/** Returns the reply to a call that never reached its tool. */
export function refusal(
  errorCode: string,
  text: string,
): ToolContentResult & { readonly ok: false } {
  return { content: [{ type: 'text', text }], ok: false, isError: true, errorCode, resultCount: 0 };
}
