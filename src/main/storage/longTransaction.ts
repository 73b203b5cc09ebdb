/**
 * A long write in many short steps, between which everybody else has their turn. It has a connection of
 * its own: until its commit, all others read the library as it was. SQLite lets only one connection
 * write, so whoever wants to save something undoes what has been written so far, and it begins anew.
 */

import { AsyncLocalStorage } from 'node:async_hooks'
import { once } from 'node:events'
import type { DatabaseSync } from 'node:sqlite'
import { setImmediate as nextTurn, setTimeout as wait } from 'node:timers/promises'
import { Worker } from 'node:worker_threads'
import { inSlicesOf } from '../pace.ts'
import { Connection, ON_THE_DISK } from './connection.ts'
import { getDb, isDbOpen, onDbClosing, openAside, throughDb } from './database.ts'
import { dbFilePath } from './files.ts'
import { finish, type Steps, suspendableTransaction, withTransaction } from './transactions.ts'

const SLICE_MS = 8
const MOST_TRIES = 3
const MOST_IN_JOURNAL = 4
/** How long others have to be quiet before a write that gave way begins anew, and the longest wait for that. */
export const pauses = { quietMs: 300, longestMs: 3000 }

let giveWay: (() => void) | null = null
/** Ends with the last long write that was asked for: they come one after another. */
let queue: Promise<unknown> = Promise.resolve()
let aside: DatabaseSync | null = null
let holders = 0
/** How many long writes stand in the journal alone. */
let inJournal = 0

onDbClosing(() => {
  giveWay?.()
  closeAside()
})

/** Null when others had so much to save that it never came to its end: nothing is written then. */
export function writeInSteps<Result>(
  write: (db: DatabaseSync) => Steps<Result>,
): Promise<{ result: Result } | null> {
  const main = getDb()
  const turn = queue.then(() => holdAside(() => tryToWrite(main, write)))
  queue = turn.catch(() => {})
  return turn
}

/** Ends with all that were asked for so far, whatever becomes of them. */
export async function longWritesEnd() {
  await queue
}

/** From so many items on, a write is a long one: everybody would notice it. */
export const MANY_ITEMS = 200

/** All or nothing. A long one holds nobody up, unless others save without end. */
export async function writeWhole<Result>(
  isLong: boolean,
  write: (db: DatabaseSync) => Steps<Result>,
): Promise<Result> {
  const done = isLong ? await writeInSteps(write) : null
  return done ? done.result : withTransaction(getDb(), () => finish(write(getDb())))
}

/** For several long writes in a row: what one of them has read, the next needn't read again. */
export async function holdAside<Result>(body: () => Promise<Result>): Promise<Result> {
  holders += 1
  try {
    const result = await body()
    if (holders === 1 && inJournal > 0) await emptyJournal()
    return result
  } finally {
    holders -= 1
    if (holders === 0) {
      closeAside()
      if (isDbOpen()) emptyJournalAfter(getDb(), USUAL_JOURNAL_PAGES)
    }
  }
}

function closeAside() {
  aside?.close()
  aside = null
}

async function tryToWrite<Result>(
  main: DatabaseSync,
  write: (db: DatabaseSync) => Steps<Result>,
): Promise<{ result: Result } | null> {
  let done: { result: Result } | null = null
  try {
    for (let tries = 1; !done && tries <= MOST_TRIES; tries += 1) {
      assertOpen(main)
      if (!(main instanceof Connection) || main.isTransaction) break
      done = await tryOnce(main, write)
      if (!done && tries < MOST_TRIES) await othersAreDone(main)
    }
  } finally {
    if (done) inJournal += 1
    else if (isDbOpen()) await leaveJournalToOthers()
  }
  if (inJournal === MOST_IN_JOURNAL) await emptyJournal()
  // Whoever writes in another way then would open it again.
  if (!done) assertOpen(main)
  return done
}

function assertOpen(main: DatabaseSync) {
  if (!isDbOpen() || getDb() !== main) throw new Error('The library was closed meanwhile.')
}

/** A save is mostly followed by others, if only by those of the sync that it sets off. */
async function othersAreDone(main: Connection) {
  const end = performance.now() + pauses.longestMs
  let isQuiet = false
  main.beforeWrite = () => {
    isQuiet = false
  }
  while (!isQuiet && performance.now() < end) {
    isQuiet = true
    await wait(pauses.quietMs)
    // On a busy computer that may end late, before the turn of somebody who has waited, too.
    await nextTurn()
  }
  main.beforeWrite = null
}

/** Whoever goes on by short writes may have thousands of them, which would all stay in the journal. */
async function leaveJournalToOthers() {
  if (inJournal > 0) await emptyJournal()
  if (isDbOpen()) emptyJournalAfter(getDb(), USUAL_JOURNAL_PAGES)
}

async function tryOnce<Result>(
  main: Connection,
  write: (db: DatabaseSync) => Steps<Result>,
): Promise<{ result: Result } | null> {
  aside ??= openAside()
  const own = aside
  const transaction = suspendableTransaction(own)
  let isOpen = true
  let isInside = false
  const inside = <Value>(step: () => Value) => {
    isInside = true
    try {
      return throughDb(own, () => transaction.inside(step))
    } finally {
      isInside = false
    }
  }
  // Called by whoever saves something, it still belongs to the request that asked for the long write.
  const undo = AsyncLocalStorage.bind(() => {
    // What follows in the step would be written all the same.
    if (isInside) throw new Error('A step of a long write uses the connection of all others.')
    if (!isOpen) return
    isOpen = false
    transaction.undo()
  })
  giveWay = undo
  main.beforeWrite = undo
  const pause = inSlicesOf(SLICE_MS)
  try {
    const steps = inside(() => write(own))
    for (;;) {
      const { done, value } = inside(() => steps.next())
      await pause()
      if (!isOpen) return null
      if (done) {
        // What follows the commit may write, and undoes nothing any more.
        giveWay = null
        main.beforeWrite = null
        emptyJournalAfter(main, NEVER)
        transaction.commit()
        return { result: value }
      }
    }
  } catch (error) {
    undo()
    throw error
  } finally {
    giveWay = null
    main.beforeWrite = null
  }
}

const USUAL_JOURNAL_PAGES = 1000
const NEVER = 0

/** Else the next save of anybody moves all that has been written into the file, and everybody waits. */
function emptyJournalAfter(db: DatabaseSync, pages: number) {
  db.exec(`PRAGMA wal_autocheckpoint = ${pages}`)
}

const CHECKPOINT = `
  const { DatabaseSync } = require('node:sqlite')
  const db = new DatabaseSync(require('node:worker_threads').workerData)
  db.exec('${ON_THE_DISK} PRAGMA wal_checkpoint(PASSIVE)')
  db.close()`

/** In a thread, which holds nobody up. */
async function emptyJournal() {
  inJournal = 0
  const thread = new Worker(CHECKPOINT, { eval: true, execArgv: [], workerData: dbFilePath() })
  // Without it, that next save only takes longer.
  await once(thread, 'exit').catch(() => {})
}
