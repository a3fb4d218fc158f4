import { textField, type UnknownRecord } from '../../shared/input.ts';
import { cutText } from '../../shared/text.ts';
import type { ToolResult } from '../../shared/toolResult.ts';

/** How much text a single result may show a model. */
export const MAX_CONNECTOR_BODY_CHARS = 12_000;

export function success(value: unknown, resultCount: number): ToolResult {
  return { ok: true, resultCount, text: JSON.stringify(value) };
}

export function failure(errorCode: string, text: string): ToolResult {
  return { ok: false, errorCode, text };
}

/** Returns the text, cut if it is too long for a model. What matters comes first. */
export function capBody(text: string, what: string): string {
  if (text.length <= MAX_CONNECTOR_BODY_CHARS) return text;
  const notice = `[TRUNCATED at ${MAX_CONNECTOR_BODY_CHARS} chars — this ${what} is longer. Open the url for the rest.]`;
  return `${cutText(text, MAX_CONNECTOR_BODY_CHARS)}\n${notice}`;
}

/**
 * Returns an argument as the model wrote it, or an empty string if it is missing or has another type.
 * Some models write an id as a number.
 */
export function textArgument(input: UnknownRecord, name: string): string {
  const value = input[name];
  return typeof value === 'number' ? String(value) : (textField(input, name) ?? '');
}

export function numberArgument(input: UnknownRecord, name: string, otherwise: number): number {
  const value = input[name];
  return typeof value === 'number' && Number.isFinite(value) ? value : otherwise;
}
