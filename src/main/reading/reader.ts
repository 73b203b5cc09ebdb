/** A thread that reads the library, one read after another. `readers.ts` starts it. */

import { on } from 'node:events'
import { parentPort, workerData } from 'node:worker_threads'
import { AppError } from '../../shared/errors.ts'
import { setDataFolder } from '../dataFolder.ts'
import { lookForLeaving } from '../storage/awaitedRead.ts'
import { closeDb, getDb, openForReading } from '../storage/database.ts'
import { takeContentKey } from '../storage/encryption.ts'
import { runAsClient, runWithoutClient } from '../storage/requestContext.ts'
import type { Failure, FromReader, Job, ToReader } from './messages.ts'
import { writeRead } from './reads.ts'

/** So many pieces are made before the first one is taken: a slow receiver fills no memory. */
const PIECES_AHEAD = 32

const port = parentPort!
lookForLeaving(workerData)
const messages = on(port, 'message')
const encoder = new TextEncoder()
let isOpen = false

for (;;) {
  const message = await nextMessage()
  if (typeof message === 'object') await work(message)
}

async function work(job: Job) {
  const { client } = job
  const send = (message: FromReader) => port.postMessage(message)
  try {
    if (!isOpen) open(job)
    const read = () => sendPieces(job)
    await (client === null ? runWithoutClient(read) : runAsClient(client, read))
    send('done')
  } catch (error) {
    send({ failure: describe(error) })
  }
}

/** The whole answer shows the library as it was at one moment. */
async function sendPieces({ name, args }: Job) {
  const db = getDb()
  db.exec('BEGIN')
  try {
    let ahead = 0
    for (const text of writeRead(name, args)) {
      const piece = encoder.encode(text)
      port.postMessage({ piece } satisfies FromReader, [piece.buffer])
      ahead += 1
      if (ahead < PIECES_AHEAD) continue
      const message = await nextMessage()
      if (message === 'more') ahead -= 1
      else return
    }
  } finally {
    if (db.isOpen) db.exec('ROLLBACK')
  }
}

async function nextMessage(): Promise<ToReader> {
  const { value } = await messages.next()
  const message: ToReader = value?.[0]
  // The view of a read that is still going on ends here, too.
  if (message === 'close') close()
  return message
}

function open({ library }: Job) {
  setDataFolder(library.dataFolder)
  takeContentKey(library.contentKey)
  openForReading()
  isOpen = true
}

function close() {
  closeDb()
  isOpen = false
}

function describe(error: unknown): Failure {
  if (!(error instanceof Error)) return { message: String(error) }
  const { message, stack } = error
  if (!(error instanceof AppError)) return { message, stack }
  const { status, code, details } = error
  return { message, stack, told: { status, code, details } }
}
