import { DatabaseSync, type DatabaseSyncOptions, StatementSync } from 'node:sqlite'

/**
 * For every connection that writes or empties the journal: what was answered as saved is on the disk, and a
 * power cut takes none of it. On macOS, a disk otherwise keeps it in its own memory for a while.
 */
export const ON_THE_DISK = 'PRAGMA synchronous = FULL; PRAGMA fullfsync = ON;'

const MAX_STATEMENTS = 500
const WRITES = /^(?!\s*SELECT\b).*\b(INSERT|UPDATE|DELETE)\b/is
/** Whoever begins or ends a transaction is in nobody's way: only what is written in it is. */
const BOUNDS = /^(BEGIN$|COMMIT|ROLLBACK|SAVEPOINT|RELEASE)/

/**
 * A connection that keeps its statements. To compile a write takes several times as long as
 * to run it, since all triggers of its table are compiled with it. Two loops over `iterate`
 * can't share a statement: none may run the same SQL inside itself.
 */
export class Connection extends DatabaseSync {
  readonly readOnly: boolean
  /** Another connection writes, and has to give way first. */
  beforeWrite: (() => void) | null = null
  /** In the order of their last use. */
  readonly #statements = new Map<string, StatementSync>()

  constructor(path: string, options: DatabaseSyncOptions = {}) {
    super(path, options)
    this.readOnly = options.readOnly === true
  }

  override prepare(sql: string): StatementSync {
    const statement = this.#statements.get(sql) ?? this.#compile(sql)
    this.#statements.delete(sql)
    this.#statements.set(sql, statement)
    if (this.#statements.size > MAX_STATEMENTS) {
      const [oldest] = this.#statements.keys()
      this.#statements.delete(oldest!)
    }
    return statement
  }

  override exec(sql: string) {
    if (!BOUNDS.test(sql)) this.beforeWrite?.()
    super.exec(sql)
  }

  #compile(sql: string): StatementSync {
    const statement = super.prepare(sql)
    if (this.readOnly || !WRITES.test(sql)) return statement
    for (const way of ['run', 'get', 'all'] as const) {
      const announced = (...values: unknown[]) => {
        this.beforeWrite?.()
        const execute = StatementSync.prototype[way] as (...values: unknown[]) => unknown
        return execute.apply(statement, values)
      }
      Object.assign(statement, { [way]: announced })
    }
    return statement
  }

  /** A statement holds on to its connection: with them, a closed one would stay in memory for ever. */
  override close() {
    this.#statements.clear()
    super.close()
  }
}

/** Whether a write on the connection isn't settled yet: a reader's transaction only holds its view. */
export function isWriting(db: DatabaseSync): boolean {
  return db.isTransaction && !(db instanceof Connection && db.readOnly)
}
