/**
 * Long reads run in threads beside the one that answers and writes. Each client has readers of its
 * own: what one asks for, however much it is, never makes another wait.
 */

import { on } from 'node:events'
import { Worker } from 'node:worker_threads'
import { AppError } from '../../shared/errors.ts'
import { dataFolder } from '../dataFolder.ts'
import { KEPT_FOR_SEARCHES_MS } from '../library/search/keptForSearches.ts'
import { canReadAside, isSmallLibrary, onDbClosing } from '../storage/database.ts'
import { shareContentKey } from '../storage/encryption.ts'
import { type ApiClientKind, currentClient } from '../storage/requestContext.ts'
import type { Failure, FromReader, Job, ToReader } from './messages.ts'
import { type ReadArguments, type ReadName, writeRead } from './reads.ts'

const MOST_FOR_ONE_CLIENT = 2
const IDLE_MS = 20_000

type Client = ApiClientKind | null

type Reader = {
  worker: Worker
  messages: AsyncIterator<FromReader[]>
  /** 1 while its read is one that nobody waits for any more. */
  leaving: Int32Array
  /** Whose searches it keeps the texts for. */
  searcher?: Client
  /** Runs while there is nothing to read. */
  idleTimer?: NodeJS.Timeout
}

type Waiting = { name: ReadName; client: Client; begin: (reader: Reader) => void }

const all = new Set<Reader>()
const idle: Reader[] = []
const working = new Map<Reader, Client>()
const waiting = new Set<Waiting>()

onDbClosing(() => {
  for (const reader of all) send(reader, 'close')
})

/** The JSON of a read's answer, in pieces. One that is aborted ends soon, or never begins. */
export async function* readAside<Name extends ReadName>(
  name: Name,
  args: ReadArguments<Name>,
  signal: AbortSignal,
): AsyncGenerator<string | Uint8Array> {
  // Read in a few milliseconds, it needs no thread with its 40 MB of memory.
  if (isSmallLibrary() || !canReadAside()) {
    yield* writeRead(name, args)
    return
  }
  const client = currentClient()
  const reader = await takeReader(name, client, signal)
  if (!reader) return
  const library = { dataFolder: dataFolder(), contentKey: shareContentKey() }
  const leave = () => Atomics.store(reader.leaving, 0, 1)
  signal.addEventListener('abort', leave)
  send(reader, { name, args, client, library } as Job)
  let isDone = false
  try {
    for (;;) {
      const message = await nextMessage(reader)
      isDone = message === 'done' || 'failure' in message
      if (message === 'done') return
      if ('failure' in message) throw toError(message.failure)
      yield message.piece
      send(reader, 'more')
    }
  } finally {
    signal.removeEventListener('abort', leave)
    if (isDone) release(reader)
    else void finishEarly(reader)
  }
}

/** Starting a thread takes longer than most reads: those of the window's first lists are made ready. */
export function prepareReaders() {
  if (isSmallLibrary()) return
  while (idle.length < MOST_FOR_ONE_CLIENT) idle.push(startReader())
}

/** Waits while the client's readers are all at work; null when nobody waits for the answer any more. */
function takeReader(name: ReadName, client: Client, signal: AbortSignal): Promise<Reader | null> {
  const { promise, resolve } = Promise.withResolvers<Reader | null>()
  const turn: Waiting = { name, client, begin: resolve }
  signal.addEventListener('abort', () => waiting.delete(turn) && resolve(null), { once: true })
  if (signal.aborted) resolve(null)
  else waiting.add(turn)
  beginWaiting()
  return promise
}

function beginWaiting() {
  for (const turn of waiting) {
    const { name, client, begin } = turn
    const atWork = [...working.values()].filter((each) => each === client).length
    if (atWork >= MOST_FOR_ONE_CLIENT) continue
    waiting.delete(turn)
    const reader = takeIdle(turn) ?? startReader()
    clearTimeout(reader.idleTimer)
    // The window has most texts itself: its searches read few.
    if (name === 'search' && client !== 'renderer') reader.searcher = client
    // Only work keeps the process alive.
    reader.worker.ref()
    working.set(reader, client)
    begin(reader)
  }
}

/** What a search has read serves the next ones of its client; all else leaves it alone if it can. */
function takeIdle({ name, client }: Waiting): Reader | undefined {
  const reader =
    (name === 'search' && idle.find(({ searcher }) => searcher === client)) ||
    (idle.findLast(({ searcher }) => searcher === undefined) ?? idle.at(-1))
  if (reader) idle.splice(idle.indexOf(reader), 1)
  return reader
}

function release(reader: Reader) {
  Atomics.store(reader.leaving, 0, 0)
  working.delete(reader)
  if (all.has(reader)) rest(reader)
  beginWaiting()
}

/** A thread that has worked keeps much memory. When it is quiet, a new one waits in place of all. */
function rest(reader: Reader) {
  reader.worker.unref()
  idle.push(reader)
  const makeWay = () => {
    end(reader)
    if (idle.length === 0) idle.push(startReader())
  }
  const restMs = reader.searcher === undefined ? IDLE_MS : KEPT_FOR_SEARCHES_MS
  reader.idleTimer = setTimeout(makeWay, restMs).unref()
}

function end(reader: Reader) {
  forget(reader)
  reader.worker.terminate()
}

function forget(reader: Reader) {
  all.delete(reader)
  if (idle.includes(reader)) idle.splice(idle.indexOf(reader), 1)
}

/** The receiver has gone: what is still being read is thrown away. */
async function finishEarly(reader: Reader) {
  Atomics.store(reader.leaving, 0, 1)
  send(reader, 'stop')
  try {
    for (;;) {
      const message = await nextMessage(reader)
      if (message === 'done' || 'failure' in message) break
    }
  } catch {
    // The thread has ended, and with it the read.
  }
  release(reader)
}

async function nextMessage({ messages }: Reader): Promise<FromReader> {
  const { value, done } = await messages.next()
  if (done) throw new Error('A reading thread has ended.')
  return value[0]!
}

function startReader(): Reader {
  const leaving = new Int32Array(new SharedArrayBuffer(4))
  const worker = new Worker(new URL('./reader.ts', import.meta.url), { workerData: leaving })
  const reader: Reader = { worker, leaving, messages: on(worker, 'message', { close: ['exit'] }) }
  worker.unref()
  worker.once('exit', () => forget(reader))
  all.add(reader)
  return reader
}

function send({ worker }: Reader, message: ToReader) {
  worker.postMessage(message)
}

function toError({ message, told, stack }: Failure): Error {
  if (told) return new AppError(told.status, message, told.code, told.details)
  const error = new Error(message)
  if (stack) error.stack = stack
  return error
}
