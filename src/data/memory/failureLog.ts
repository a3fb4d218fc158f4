import { SqliteError } from 'better-sqlite3';

import { errorText } from '../../shared/errors.ts';

let told: string | undefined;

/** Says why a memory can't be read; the same cause once, since the page asks again and again. */
export function tellFailure(error: unknown): void {
  const cause = causeOf(error);
  if (cause !== told) console.error(`[memory] The memory can't be read: ${cause}`);
  told = cause;
}

/** Nothing of what is stored: a parser's message may quote it. */
function causeOf(error: unknown): string {
  if (error instanceof SqliteError) return `${error.code} ${error.message}`;
  return error instanceof SyntaxError ? error.name : errorText(error);
}
