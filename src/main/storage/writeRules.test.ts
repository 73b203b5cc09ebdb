/*
 * Checks the gate that changes to a library pass: who is refused and with which message, how AI
 * apps' requests are counted against an hourly budget, and who hears of a write. `makeTeamLibrary`
 * sets up a library with the rules under test, and `write` calls the gate in a transaction without
 * changing any content. Run through `runAsClient`, several writes share one request, which is what
 * the budget counts. The counts are read straight from their table, so a test also sees whether a
 * failed write has left one behind.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { AiAppAccess, LibraryRole } from '../../shared/items.ts'
import { getDb } from './database.ts'
import {
  adoptTeamLibrary,
  applyLibraryRecord,
  LIBRARY_MESSAGES,
  requireLibrary,
} from './libraries.ts'
import { type ApiClientKind, runAsClient } from './requestContext.ts'
import { setWriteListener } from './syncHooks.ts'
import { openTestLibrary } from './testLibrary.ts'
import { onCommit, withTransaction } from './transactions.ts'
import {
  addWriteListener,
  assertCanWrite,
  assertOwner,
  countAiAppChange,
  getAiAppChangeCounts,
  teamAttachmentTooLargeMessage,
} from './writeRules.ts'

/**
 * Client, role, the library's access for AI apps, kind of change, and the key of the expected
 * message, or null if allowed. The access setting binds only 'mcp' here. A reader's content change
 * through 'mcp' gets the reader's message even under 'read-only', since the role is checked first.
 */
const cases: [ApiClientKind, LibraryRole, AiAppAccess, 'content' | 'marks', string | null][] = [
  ['renderer', 'editor', 'off', 'content', null],
  ['extension', 'owner', 'read-only', 'content', null],
  ['renderer', 'reader', 'full', 'content', 'readerCannotEdit'],
  ['renderer', 'reader', 'full', 'marks', null],
  ['mcp', 'editor', 'full', 'content', null],
  ['mcp', 'reader', 'read-only', 'content', 'readerCannotEdit'],
  ['mcp', 'reader', 'read-only', 'marks', 'aiAppReadOnly'],
  ['mcp', 'owner', 'off', 'marks', 'libraryNotFound'],
]
for (const [client, role, aiAppAccess, change, refusal] of cases) {
  const outcome = refusal ?? 'allowed'
  test(`${client} changes ${change} as ${role}, AI apps ${aiAppAccess}: ${outcome}`, (t) => {
    openTestLibrary(t)
    makeTeamLibrary({ role, aiAppAccess })
    const write = () => writeAs(client, change === 'content')
    const message = LIBRARY_MESSAGES[refusal as keyof typeof LIBRARY_MESSAGES]
    if (refusal) assert.throws(write, { message })
    else write()
    assert.equal(countedChanges(), client === 'mcp' && !refusal ? 1 : 0)
  })
}

test('an AI app’s budget counts requests, not rows, and lasts a clock hour', (t) => {
  openTestLibrary(t)
  makeTeamLibrary({ aiAppChangesPerHour: 2 })
  runAsClient('mcp', () => {
    // Each write is a transaction of its own, but only the request's first touch of the library
    // counts, so 100 writes use up 1 of 2.
    for (let row = 0; row < 100; row++) write()
  })
  writeAs('mcp')
  runAsClient('mcp', () => {
    // A refused request doesn't get in by trying again.
    assert.throws(write, { code: 'AI_APP_RATE_LIMIT', status: 429 })
    // The refusal undid the transaction and with it the note that this request had touched the
    // library. Were the note kept, this second try would skip the count and pass.
    assert.throws(write, { code: 'AI_APP_RATE_LIMIT' })
  })
  writeAs('renderer')
  assert.equal(countedChanges(), 2)
  const nextHour = new Date(Date.now() + 60 * 60 * 1000)
  // An hour later falls into another bucket, whose count starts at none; the total over both hours
  // is 3.
  countAiAppChange(getDb(), requireLibrary(getDb(), 'team'), nextHour)
  assert.equal(countedChanges(), 3)
})

test('a write that fails is neither counted nor announced', (t) => {
  openTestLibrary(t)
  makeTeamLibrary({})
  const announced: string[] = []
  // The listener is called inside the transaction but adds its text only on commit, so a write
  // that is undone leaves no trace in the list.
  const announce = (to: string) => (libraryId: string) =>
    onCommit(() => announced.push(`${libraryId} to ${to}`))
  setWriteListener(announce('sync'))
  // The listener is held for the whole module and would otherwise stay on for the tests that
  // follow.
  t.after(() => setWriteListener(null))
  const stop = addWriteListener(announce('backups'))
  runAsClient('mcp', () => {
    assert.throws(() =>
      withTransaction(getDb(), () => {
        assertCanWrite(getDb(), 'team')
        throw new Error('the folder is gone')
      }),
    )
    assert.deepEqual([countedChanges(), announced], [0, []])
    // Still the same request, yet it is counted, because the failed write before it gave back its
    // first touch.
    write()
  })
  stop()
  write()
  assert.deepEqual(announced, ['team to sync', 'team to backups', 'team to sync'])
  assert.equal(countedChanges(), 1)
})

test('counts are reported by day, newest first, and forgotten after 35 days', (t) => {
  openTestLibrary(t)
  const library = requireLibrary(getDb(), 'local')
  const day = 24 * 60 * 60 * 1000
  // A date without a time is read as midnight UTC, so one and two hours earlier fall on the day
  // before.
  const today = new Date(new Date().toISOString().slice(0, 10))
  // The entry from 36 days ago is deleted when the next one is counted, so it is missing although
  // 100 days are asked for.
  for (const hours of [-36 * 24, -2, -1, 0]) {
    countAiAppChange(getDb(), library, new Date(today.getTime() + hours * 60 * 60 * 1000))
  }
  const date = (time: number) => new Date(time).toISOString().slice(0, 10)
  assert.deepEqual(getAiAppChangeCounts('local', 100), [
    { day: date(today.getTime()), count: 1 },
    { day: date(today.getTime() - day), count: 2 },
  ])
})

test('assertOwner refuses an editor with the caller’s sentence', (t) => {
  openTestLibrary(t)
  makeTeamLibrary({ role: 'editor' })
  assert.throws(() => assertOwner(getDb(), 'team', 'Owners only.'), {
    status: 403,
    code: 'OWNER_ONLY',
    message: 'Owners only.',
  })
  assert.equal(assertOwner(getDb(), 'local', '').id, 'local')
})

test('the attachment limit is told in whole megabytes', () => {
  // 26214400 bytes are 25 MB, the shared maximum, which has a sentence of its own. 10485760 /
  // 1048576 gives 10, and 1000 bytes round down to 0 and are raised to 1.
  assert.deepEqual([26214400, 10485760, 1000].map(teamAttachmentTooLargeMessage), [
    'Attachments in team libraries can be up to 25 MB.',
    'Attachments in this team library can be up to 10 MB.',
    'Attachments in this team library can be up to 1 MB.',
  ])
})

/**
 * A rule left out takes the mildest value: owner, full access and no hourly limit.
 */
type Rules = { role?: LibraryRole; aiAppAccess?: AiAppAccess; aiAppChangesPerHour?: number | null }

function makeTeamLibrary(rules: Rules) {
  const { role = 'owner', aiAppAccess = 'full', aiAppChangesPerHour = null } = rules
  adoptTeamLibrary('team', 'Team', '/folder')
  const settings = { aiAppAccess, aiAppChangesPerHour, attachmentMaxBytes: 1000 }
  applyLibraryRecord('team', { name: 'Team', role, settings })
}

function writeAs(client: ApiClientKind, content = true) {
  runAsClient(client, () => write(content))
}

function write(content = true) {
  withTransaction(getDb(), () => assertCanWrite(getDb(), 'team', { content }))
}

/**
 * SQLite's `total` gives 0 for an empty table, where `sum` would give null.
 */
function countedChanges(): number {
  return getDb().prepare('SELECT total(count) AS n FROM ai_app_changes').get()?.n as number
}
