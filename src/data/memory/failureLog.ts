import { SqliteError } from 'better-sqlite3';

import { errorText } from '../../shared/errors.ts';

let lastLogged: string | undefined;

/**
 * Logs why a memory can't be read. The same cause is logged only once, because the page keeps asking.
 */
export function logUnreadableMemory(error: unknown): void {
  const cause = causeOf(error);
  if (cause !== lastLogged) console.error(`[memory] The memory can't be read: ${cause}`);
  lastLogged = cause;
}

/** Contains nothing that is stored, which a parser's message may quote. */
function causeOf(error: unknown): string {
  if (error instanceof SqliteError) return `${error.code} ${error.message}`;
  return error instanceof SyntaxError ? error.name : errorText(error);
}
