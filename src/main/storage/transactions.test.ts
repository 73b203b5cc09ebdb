/*
 * Runs the transaction helpers against a real SQLite database and checks both what is stored and
 * which callbacks ran, in what order. Many tests share a notebook whose `write` inserts a row and
 * registers one callback for the commit and one for the rollback, so a row's fate shows in the
 * table and in the list of events. `fail` does a step's work and then throws, which gives the
 * helpers something to undo. Where a test goes on after a failure, it catches the error inside the
 * outer body, since an error that escapes would undo the outer level too.
 */
import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import { scopeSql } from './conditions.ts'
import { getDb } from './database.ts'
import { currentClient, runAsClient } from './requestContext.ts'
import { openTestLibrary } from './testLibrary.ts'
import {
  AsyncTransactionError,
  onCommit,
  onRollback,
  runInTransaction,
  stampRow,
  withoutSyncCapture,
  withTransaction,
} from './transactions.ts'

test('callbacks wait for the outermost outcome, and a savepoint fails alone', (t) => {
  const { write, stored, events } = openNotebook(t)
  withTransaction(getDb(), () => {
    write('outer')
    withTransaction(getDb(), () => write('inner'))
    assert.throws(() => withTransaction(getDb(), () => fail(() => write('refused'))), /failed/)
    // The savepoint's rollback callbacks run as soon as it fails, while those for the commit still
    // wait for the outer transaction.
    assert.deepEqual(events, ['undone refused'])
  })
  // When 'inner' succeeds, its callbacks move to the end of the outer scope's list, hence behind
  // 'outer'.
  assert.deepEqual(events, ['undone refused', 'kept outer', 'kept inner'])
  assert.deepEqual(stored(), ['inner', 'outer'])
})

test('a failure undoes the savepoints that had succeeded', (t) => {
  const { write, stored, events } = openNotebook(t)
  const save = () => {
    write('outer')
    withTransaction(getDb(), () => withTransaction(getDb(), () => write('innermost')))
  }
  assert.throws(() => withTransaction(getDb(), () => fail(save)), /failed/)
  // Both savepoints were released before the failure, so their rollback callbacks had moved up
  // level by level to the outermost scope, which runs them in the order of registration.
  assert.deepEqual(events, ['undone outer', 'undone innermost'])
  assert.deepEqual(stored(), [])
})

test('a callback that fails harms neither the others nor the result', (t) => {
  openTestLibrary(t)
  const events: string[] = []
  const result = withTransaction(getDb(), () => {
    onCommit(() => fail(() => {}))
    // The finished scope is popped before its commit callbacks run, so a write made here opens a
    // transaction of its own, with its own commit.
    onCommit(() => withTransaction(getDb(), () => onCommit(() => events.push('after a new write'))))
    return 'saved'
  })
  assert.equal(result, 'saved')
  assert.deepEqual(events, ['after a new write'])
})

test('a full disk undoes the whole transaction, with what the caller writes after it', (t) => {
  const { write, stored, events } = openNotebook(t)
  const pages = getDb().prepare('PRAGMA page_count').get()?.page_count
  // Allows the database no more pages than it has now: a short row still fits, one of 100,000
  // characters doesn't.
  getDb().exec(`PRAGMA max_page_count = ${pages}`)
  const save = () => {
    write('before')
    assert.throws(() => withTransaction(getDb(), () => write('x'.repeat(100_000))), /full/)
    // SQLite has ended the outer transaction by now and `withTransaction` has begun another in its
    // place, so this insert succeeds at first. The error noted on the outermost scope then refuses
    // the commit, although the body returns normally.
    write('after')
  }
  assert.throws(() => withTransaction(getDb(), save), /full/)
  assert.deepEqual(stored(), [])
  // The large row leaves no event, because its insert throws before `write` registers anything.
  assert.deepEqual(events, ['undone before', 'undone after'])
})

test('a savepoint hands on as many callbacks as a large import has', (t) => {
  openTestLibrary(t)
  let kept = 0
  const importAll = () => {
    for (let n = 0; n < 200_000; n++) onCommit(() => kept++)
  }
  withTransaction(getDb(), () => withTransaction(getDb(), importAll))
  assert.equal(kept, 200_000)
})

test('a body that returns a promise is refused and undone', async (t) => {
  const { write, stored } = openNotebook(t)
  // An async body runs up to its first `await` or its end before the promise is returned, so the
  // row is already inserted when the promise is refused.
  const body = async () => {
    write('half')
    throw new Error('never reported')
  }
  assert.throws(() => withTransaction(getDb(), body), AsyncTransactionError)
  assert.deepEqual(stored(), [])
  await new Promise(setImmediate) // an unhandled failure would end the test here
})

test('runInTransaction leaves undoing to the transaction that it joins', (t) => {
  const { write, stored } = openNotebook(t)
  withTransaction(getDb(), () => {
    // Without a savepoint of its own, the joined body leaves its row in place once the caller
    // catches the error. The call below finds no open transaction, opens one and so undoes its
    // row.
    assert.throws(() => runInTransaction(getDb(), () => fail(() => write('kept'))))
  })
  assert.throws(() => runInTransaction(getDb(), () => fail(() => write('undone'))))
  assert.deepEqual(stored(), ['kept'])
})

test('the work that a commit sets off runs outside the request', (t) => {
  openTestLibrary(t)
  const clients: unknown[] = []
  runAsClient('mcp', () => {
    withTransaction(getDb(), () => onCommit(() => clients.push(currentClient())))
    // No transaction is open here, so the callback runs at once, yet also without the client. That
    // gives null twice before the request itself reads 'mcp'.
    onCommit(() => clients.push(currentClient()))
    clients.push(currentClient())
  })
  assert.deepEqual(clients, [null, null, 'mcp'])
})

test('a write without sync capture lowers the guard when the outermost ends, also when it fails', (t) => {
  const { write, stored } = openNotebook(t)
  const applying = () => getDb().prepare('SELECT applying FROM sync_guard').get()?.applying
  withoutSyncCapture(getDb(), () => {
    withoutSyncCapture(getDb(), () => write('inside'))
    // The inner call found the flag at 1 and left it alone; had it reset the flag, the rest of the
    // outer body would be captured.
    assert.equal(applying(), 1)
  })
  assert.equal(applying(), 0)
  withTransaction(getDb(), () => {
    assert.throws(() => withoutSyncCapture(getDb(), () => fail(() => write('refused'))), /failed/)
    assert.equal(applying(), 0)
  })
  assert.deepEqual(stored(), ['inside'])
})

test('a stamp names this computer, and the AI app only during its request', (t) => {
  openTestLibrary(t)
  const db = getDb()
  db.exec("INSERT INTO folders (id, name, created_at, updated_at) VALUES ('f', 'Work', '', '')")
  const stampAs = (client: 'mcp' | 'renderer') => {
    runAsClient(client, () => stampRow(db, 'folders', 'f'))
    return db.prepare('SELECT updated_by, updated_via FROM folders').get()
  }
  const device = db.prepare('SELECT device_id FROM this_device').get()?.device_id
  // Rows from `node:sqlite` have no prototype, which a strict comparison counts as a difference;
  // the spread copies the columns into a plain object.
  assert.deepEqual({ ...stampAs('mcp') }, { updated_by: device, updated_via: 'ai-app' })
  assert.deepEqual({ ...stampAs('renderer') }, { updated_by: device, updated_via: 'app' })
})

test('scopeSql: one library, several, none', () => {
  assert.deepEqual(scopeSql('local'), { sql: 'workspace_id IN (?)', params: ['local'] })
  assert.deepEqual(scopeSql(['a', 'b'], 'p.workspace_id'), {
    sql: 'p.workspace_id IN (?, ?)',
    params: ['a', 'b'],
  })
  // The constant 0 is false for every row, so an empty scope matches nothing and binds no
  // parameters.
  assert.deepEqual(scopeSql([]), { sql: '0', params: [] })
})

/** Writes rows by name and notes what became of each. */
function openNotebook(t: TestContext) {
  openTestLibrary(t)
  const db = getDb()
  db.exec('CREATE TABLE notebook (name TEXT PRIMARY KEY)')
  const events: string[] = []
  // The insert has to come first: if it throws, neither callback is registered. Names are the
  // primary key, so a test can store each only once.
  const write = (name: string) => {
    db.prepare('INSERT INTO notebook VALUES (?)').run(name)
    onCommit(() => events.push(`kept ${name}`))
    onRollback(() => events.push(`undone ${name}`))
  }
  const stored = () =>
    db
      .prepare('SELECT name FROM notebook ORDER BY name')
      .all()
      .map((row) => row.name)
  return { write, stored, events }
}

function fail(first: () => void): never {
  first()
  throw new Error('failed')
}
