import type Database from 'better-sqlite3';

/**
 * Runs what takes more than one statement: all of it holds, or none. It locks the file first, since a
 * second process may have it open and write between a read and the write that rests on it.
 */
export function inTransaction<Result>(db: Database.Database, work: () => Result): Result {
  return db.transaction(work).immediate();
}

const statements = new WeakMap<Database.Database, Map<string, Database.Statement<never[]>>>();

/**
 * The statement, compiled once for each connection. It is shared: use `run`, `get` and `all`, and
 * leave its modes (`pluck`, `raw`, `iterate`) alone.
 */
export function prepared<Parameters extends unknown[], Row = unknown>(
  db: Database.Database,
  sql: string,
): Database.Statement<Parameters, Row> {
  let known = statements.get(db);
  if (!known) statements.set(db, (known = new Map()));
  let statement = known.get(sql);
  if (!statement) known.set(sql, (statement = db.prepare<never[]>(sql)));
  return statement as unknown as Database.Statement<Parameters, Row>;
}
