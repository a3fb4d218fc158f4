import type Database from 'better-sqlite3';

/** A statement that others use too: without the modes that would change it for them. */
export type SharedStatement<Parameters extends unknown[], Row> = Pick<
  Database.Statement<Parameters, Row>,
  'run' | 'get' | 'all'
>;

const statements = new WeakMap<Database.Database, Map<string, SharedStatement<never[], unknown>>>();
const menders = new WeakMap<Database.Database, (error: unknown) => boolean>();

/**
 * The statement, compiled once for each connection. Of a write that returns rows take `all`: `get` stops
 * at the first one and never learns that the commit failed.
 */
export function prepared<Parameters extends unknown[], Row = unknown>(
  db: Database.Database,
  sql: string,
): SharedStatement<Parameters, Row> {
  let known = statements.get(db);
  if (!known) statements.set(db, (known = new Map()));
  let statement = known.get(sql);
  if (!statement) {
    const own = mending(db, () => db.prepare<never[]>(sql));
    statement = {
      run: (...values) => mending(db, () => own.run(...values)),
      get: (...values) => mending(db, () => own.get(...values)),
      all: (...values) => mending(db, () => own.all(...values)),
    };
    known.set(sql, statement);
  }
  return statement as unknown as SharedStatement<Parameters, Row>;
}

/**
 * Runs what takes more than one statement: all of it holds, or none. It locks the file first, since a
 * second process may have it open and write between a read and the write that rests on it. The work may
 * run twice, so it changes nothing but the database.
 */
export function inTransaction<Result>(db: Database.Database, work: () => Result): Result {
  return mending(db, () => db.transaction(work).immediate());
}

/** Whatever fails on the connection from now on runs once more when `mend` says that it helped. */
export function mendWith(db: Database.Database, mend: (error: unknown) => boolean): void {
  menders.set(db, mend);
}

function mending<Result>(db: Database.Database, work: () => Result): Result {
  try {
    return work();
  } catch (error) {
    // Half a transaction can't run again: its outermost caller sees to that.
    if (db.inTransaction || !menders.get(db)?.(error)) throw error;
    return work();
  }
}
