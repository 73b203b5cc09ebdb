/**
 * Every write runs in `withTransaction`. Used inside itself it becomes a savepoint,
 * so an operation made of other operations commits or is undone as a whole.
 */

import type { DatabaseSync } from 'node:sqlite'
import { changeStamp, runWithoutClient } from './requestContext.ts'

type Callback = () => void

/** Long work that yields now and then, where others may have their turn. */
export type Steps<Result> = Generator<void, Result>

/** Takes all of them in one go. */
export function finish<Result>(steps: Steps<Result>): Result {
  for (;;) {
    const { done, value } = steps.next()
    if (done) return value
  }
}

const ITEMS_AT_ONCE = 100

/** A long list some at a time, with a step after each part. */
export function* inParts<Item>(
  items: readonly Item[],
  write: (part: readonly Item[]) => void,
): Steps<void> {
  for (let start = 0; start < items.length; start += ITEMS_AT_ONCE) {
    write(items.slice(start, start + ITEMS_AT_ONCE))
    yield
  }
}

type Scope = {
  commit: Callback[]
  rollback: Callback[]
  /** Why the transaction can't be committed any more. */
  lostBy?: unknown
}

/** One scope for each open transaction or savepoint, innermost last. */
let scopes: Scope[] = []

export class AsyncTransactionError extends Error {
  constructor() {
    super('A transaction callback returned a Promise; it must run synchronously.')
    this.name = 'AsyncTransactionError'
  }
}

export function withTransaction<Result>(db: DatabaseSync, body: () => Result): Result {
  const depth = scopes.length
  const steps = depth === 0 ? TRANSACTION : savepoint(`sp_${depth}`)
  db.exec(steps.begin)
  const scope: Scope = { commit: [], rollback: [] }
  scopes.push(scope)

  let result: Result
  try {
    result = body()
    refusePromise(result)
    if (scope.lostBy) throw scope.lostBy
    db.exec(steps.commit)
  } catch (error) {
    runAll(steps.undo.map((sql) => () => db.exec(sql)))
    if (depth > 0 && !db.isTransaction) reopenLost(db, error)
    if (depth === 0) scopes.pop()
    runAll(scope.rollback)
    // What a savepoint's callbacks registered for the commit is dropped with it.
    if (depth > 0) scopes.pop()
    throw error
  }

  scopes.pop()
  const outer = scopes.at(-1)
  if (outer) {
    // One by one: a large import has more than a single call takes.
    for (const callback of scope.commit) outer.commit.push(callback)
    for (const callback of scope.rollback) outer.rollback.push(callback)
  } else {
    runWithoutClient(() => runAll(scope.commit))
  }
  return result
}

/**
 * A transaction of a connection of its own, whose steps run inside it one by one. Between them,
 * others' transactions come and go on their connection.
 */
export function suspendableTransaction(db: DatabaseSync) {
  const scope: Scope = { commit: [], rollback: [] }
  const own = [scope]
  db.exec('BEGIN IMMEDIATE')
  return {
    inside<Result>(step: () => Result): Result {
      const others = scopes
      scopes = own
      try {
        return step()
      } finally {
        scopes = others
      }
    },
    commit() {
      if (scope.lostBy) throw scope.lostBy
      db.exec('COMMIT')
      runWithoutClient(() => runAll(scope.commit))
    },
    undo() {
      runAll([() => db.exec('ROLLBACK')])
      runAll(scope.rollback)
    },
  }
}

/** Joins the transaction that is open on the connection, without a savepoint, or opens one. */
export function runInTransaction<Result>(db: DatabaseSync, body: () => Result): Result {
  return db.isTransaction ? body() : withTransaction(db, body)
}

/**
 * Runs after the outermost transaction has committed; at once when none is open.
 * It runs outside the request, since what it sets off (sync, backups) outlives that.
 */
export function onCommit(callback: Callback) {
  const scope = scopes.at(-1)
  if (scope) scope.commit.push(callback)
  else runWithoutClient(() => runAll([callback]))
}

/** Runs when the write is undone, by its own level or by one around it. */
export function onRollback(callback: Callback) {
  scopes.at(-1)?.rollback.push(callback)
}

/** Writes that the triggers don't hand on to other computers. */
export function withoutSyncCapture<Result>(db: DatabaseSync, body: () => Result): Result {
  return withTransaction(db, () => {
    const guard = db.prepare('SELECT applying FROM sync_guard WHERE singleton = 1').get()
    // Inside itself, it is left to the outer one to let the triggers speak again.
    if (guard?.applying === 1) return body()
    setApplying(db, 1)
    try {
      return body()
    } finally {
      setApplying(db, 0)
    }
  })
}

/** The same for a long write, whose other connections don't see that the triggers are silent. */
export function* stepsWithoutSyncCapture<Result>(
  db: DatabaseSync,
  steps: Steps<Result>,
): Steps<Result> {
  setApplying(db, 1)
  const result = yield* steps
  setApplying(db, 0)
  return result
}

type StampedTable = 'blocks' | 'prompts' | 'folders' | 'variables' | 'notes' | 'expected_outputs'

/** Notes on a row who changed it: this computer, and whether an AI app asked for it. */
export function stampRow(db: DatabaseSync, table: StampedTable, id: string) {
  const { by, via } = changeStamp(db)
  db.prepare(`UPDATE ${table} SET updated_by = ?, updated_via = ? WHERE id = ?`).run(by, via, id)
}

const TRANSACTION = { begin: 'BEGIN', commit: 'COMMIT', undo: ['ROLLBACK'] }

function savepoint(name: string) {
  return {
    begin: `SAVEPOINT ${name}`,
    commit: `RELEASE SAVEPOINT ${name}`,
    undo: [`ROLLBACK TO SAVEPOINT ${name}`, `RELEASE SAVEPOINT ${name}`],
  }
}

/**
 * On a full disk SQLite undoes the whole transaction, not only the savepoint. A caller that
 * catches the error and goes on would keep what it writes from then on, so that is undone too.
 */
function reopenLost(db: DatabaseSync, error: unknown) {
  scopes[0]!.lostBy = error
  runAll([() => db.exec('BEGIN')])
}

function refusePromise(result: unknown) {
  if (!(result instanceof Object && 'then' in result && typeof result.then === 'function')) return
  // The caller hears of the promise itself; its own failure would only end the process.
  result.then(undefined, () => {})
  throw new AsyncTransactionError()
}

/** One that fails stops neither the others nor the outcome, which is settled by then. */
function runAll(callbacks: Callback[]) {
  for (const callback of callbacks) {
    try {
      callback()
    } catch {}
  }
}

function setApplying(db: DatabaseSync, applying: 0 | 1) {
  db.prepare('UPDATE sync_guard SET applying = ? WHERE singleton = 1').run(applying)
}
