import { asRecord, recordsOf, textField } from '../../shared/input.ts';

const TOTAL_RESULTS = /"totalResults"\s*:\s*(\d+)\b/;
const NOTHING_FOUND = /\bno\b[^.]{0,40}?\b(?:match|matched|matches|results?|hits?|found)\b/i;

/**
 * Returns whether a tool's result is a failure or found nothing. A result that can't be read counts as
 * productive, so that it is never held against a tool.
 */
export function isUnproductiveResult(result: unknown): boolean {
  const { isError, ok, resultCount, content } = asRecord(result);
  if (isError === true || ok === false) return true;
  if (typeof resultCount === 'number') return resultCount === 0;
  const text = recordsOf(content)
    .map((block) => textField(block, 'text') ?? '')
    .join(' ');
  const total = TOTAL_RESULTS.exec(text)?.[1];
  if (total !== undefined) return Number(total) === 0;
  return NOTHING_FOUND.test(ownWords(text));
}

/**
 * Returns the tool's own words: the first line, unless that is JSON. The rest quotes tickets, messages
 * and code, in which "no match found" means nothing.
 */
function ownWords(text: string): string {
  const [firstLine = ''] = text.trimStart().split('\n', 1);
  return /^[{[]/.test(firstLine) ? '' : firstLine;
}
