/*
 * Provokes failures of the disk and the database, some real and some made up, and checks the
 * sentence that `diskProblem` finds for each. The steps share one library and build on each other,
 * down to the last, which ruins the file.
 */
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { DatabaseSync } from 'node:sqlite'
import { test } from 'node:test'
import { closeDb, getDb } from './database.ts'
import { diskProblem } from './diskProblems.ts'
import { dbFilePath } from './files.ts'
import { openTestLibrary } from './testLibrary.ts'

/**
 * Undefined means that the failure counts as a bug. An act that succeeds gives a text that matches
 * no expected sentence.
 */
function sentenceFor(act: () => void): string | undefined {
  try {
    act()
  } catch (error) {
    // A migration that fails wraps its reason.
    return diskProblem(new Error('Migration 2 failed', { cause: error }))?.message
  }
  return 'nothing failed'
}

test('a full disk and a database that is locked or damaged say what to do; a bug stays a bug', (t) => {
  openTestLibrary(t)
  const db = getDb()
  // The file may not grow beyond its present pages, so the long name below finds no room.
  db.exec(`PRAGMA max_page_count = ${db.prepare('PRAGMA page_count').get()?.page_count}`)
  const fill = () => db.exec(`UPDATE this_device SET device_name = '${'x'.repeat(100_000)}'`)
  assert.match(sentenceFor(fill)!, /^The disk is full\. Make some room/)
  const attach = () => {
    throw Object.assign(new Error('write'), { code: 'ENOSPC' })
  }
  assert.match(sentenceFor(attach)!, /^The disk is full\./)
  // 4874 & 0xff is 10, not 13 for a full disk, so this code has to be recognised whole.
  const open = () => {
    throw Object.assign(new Error('disk I/O error'), { errcode: 4874 })
  }
  assert.match(sentenceFor(open)!, /^The disk is full\./)
  assert.equal(
    sentenceFor(() => db.exec('no SQL')),
    undefined,
  )

  const other = new DatabaseSync(dbFilePath())
  // Takes the write lock at once, without writing anything.
  other.exec('BEGIN IMMEDIATE')
  assert.match(sentenceFor(fill)!, /^Another program is writing to your library's file/)
  other.close()

  db.exec('PRAGMA query_only = 1')
  assert.match(sentenceFor(fill)!, /brindlewick\.db is read-only\. Allow writing/)

  closeDb()
  writeFileSync(dbFilePath(), 'damaged'.repeat(1000))
  assert.match(
    sentenceFor(getDb)!,
    /brindlewick\.db is damaged\. Quit Brindlewick and put an earlier/,
  )
})
