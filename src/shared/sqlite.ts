import type Database from 'better-sqlite3';

/** A statement that is shared, without the modes that would change it for the others. */
type SharedStatement<Parameters extends unknown[], Row> = Pick<
  Database.Statement<Parameters, Row>,
  'run' | 'get' | 'all'
>;

const statements = new WeakMap<Database.Database, Map<string, SharedStatement<never[], unknown>>>();
const repairs = new WeakMap<Database.Database, (error: unknown) => boolean>();

/**
 * Returns the statement, compiled once per connection. Use `all` for writes that return rows: `get`
 * stops at the first row and never notices if the commit fails.
 */
export function prepared<Parameters extends unknown[], Row = unknown>(
  db: Database.Database,
  sql: string,
): SharedStatement<Parameters, Row> {
  let known = statements.get(db);
  if (!known) statements.set(db, (known = new Map()));
  let statement = known.get(sql);
  if (!statement) {
    const own = repairing(db, () => db.prepare<never[]>(sql));
    statement = {
      run: (...values) => repairing(db, () => own.run(...values)),
      get: (...values) => repairing(db, () => own.get(...values)),
      all: (...values) => repairing(db, () => own.all(...values)),
    };
    known.set(sql, statement);
  }
  return statement as unknown as SharedStatement<Parameters, Row>;
}

/**
 * Runs several statements so that either all of them take effect or none. It locks the file first,
 * because a second process may have it open and write between a read and the write that depends on it.
 * The work may run twice, so it must change nothing but the database.
 */
export function inTransaction<Result>(db: Database.Database, work: () => Result): Result {
  return repairing(db, () => db.transaction(work).immediate());
}

/** From now on, any operation that fails on the connection runs once more if `repair` returns true. */
export function repairWith(db: Database.Database, repair: (error: unknown) => boolean): void {
  repairs.set(db, repair);
}

function repairing<Result>(db: Database.Database, work: () => Result): Result {
  try {
    return work();
  } catch (error) {
    // Half a transaction can't be repeated, so its outermost caller does that.
    if (db.inTransaction || !repairs.get(db)?.(error)) throw error;
    return work();
  }
}
