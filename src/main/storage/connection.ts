import { DatabaseSync, type DatabaseSyncOptions, type StatementSync } from 'node:sqlite'

const MAX_STATEMENTS = 500

/**
 * A connection that keeps its statements. To compile a write takes several times as long as
 * to run it, since all triggers of its table are compiled with it. Two loops over `iterate`
 * can't share a statement: none may run the same SQL inside itself.
 */
export class Connection extends DatabaseSync {
  readonly readOnly: boolean
  /** In the order of their last use. */
  readonly #statements = new Map<string, StatementSync>()

  constructor(path: string, options: DatabaseSyncOptions = {}) {
    super(path, options)
    this.readOnly = options.readOnly === true
  }

  override prepare(sql: string): StatementSync {
    const statement = this.#statements.get(sql) ?? super.prepare(sql)
    this.#statements.delete(sql)
    this.#statements.set(sql, statement)
    if (this.#statements.size > MAX_STATEMENTS) {
      const [oldest] = this.#statements.keys()
      this.#statements.delete(oldest!)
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
