/**
 * Only one copy of the application uses a data folder. The holder keeps a lock that the system
 * frees even after a kill, and listens where the address file says; others hand it their arguments.
 */

import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { connect, createServer, type Server } from 'node:net'
import { tmpdir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { setTimeout as wait } from 'node:timers/promises'

export interface SingleInstance {
  /** Whoever starts from now on waits until this copy has gone, and takes its place. */
  stopListening(): void
  release(): void
}

/**
 * Makes this process the one of its data folder. When another one is that already, gives it the
 * arguments and answers null: this process then has nothing left to do.
 */
export async function acquireSingleInstance(
  dataFolder: string,
  args: readonly string[],
  onSecondStart: (args: string[]) => void,
  patienceMs = PATIENCE_MS,
): Promise<SingleInstance | null> {
  mkdirSync(dataFolder, { recursive: true, mode: 0o700 })
  const addressFile = join(dataFolder, 'instance-address')
  for (const deadline = performance.now() + patienceMs; ; await wait(100)) {
    const lock = takeLock(join(dataFolder, LOCK_FILE))
    if (lock) return hold(lock, addressFile, onSecondStart)
    const timeLeft = deadline - performance.now()
    if (timeLeft <= 0) throw new Error('another copy is using it and does not answer')
    if (await handOver(addressFile, args, timeLeft)) return null
  }
}

async function hold(
  lock: DatabaseSync,
  addressFile: string,
  onSecondStart: (args: string[]) => void,
): Promise<SingleInstance> {
  // A killed copy leaves its address behind, and whoever finds that one waits for ours.
  if (existsSync(addressFile)) removeAddress(readFileSync(addressFile, 'utf8'))
  const address = newAddress()
  const server = await listen(address, onSecondStart)
  writeFileSync(addressFile, address, { mode: 0o600 })
  const stopListening = () => {
    rmSync(addressFile, { force: true })
    server.close() // also removes the socket
  }
  return {
    stopListening,
    release() {
      stopListening()
      removeAddress(address)
      freeLock(lock)
    },
  }
}

/** Whether a running copy works in the folder right now. */
export function isDataFolderInUse(dataFolder: string): boolean {
  const lockFile = join(dataFolder, LOCK_FILE)
  if (!existsSync(lockFile)) return false
  const lock = takeLock(lockFile)
  if (lock) freeLock(lock)
  return !lock
}

const LOCK_FILE = 'instance-lock'
/** The other copy may be opening a large library, or quitting and putting an update in place. */
const PATIENCE_MS = 60_000
const SQLITE_BUSY = 5

/** A connection that nobody refers to is collected, and its lock with it. */
const locks = new Set<DatabaseSync>()

function takeLock(path: string): DatabaseSync | null {
  const lock = new DatabaseSync(path, { timeout: 0 })
  try {
    lock.exec('BEGIN EXCLUSIVE')
    locks.add(lock)
    return lock
  } catch (error) {
    lock.close()
    if ((error as { errcode?: number }).errcode === SQLITE_BUSY) return null
    throw error
  }
}

function freeLock(lock: DatabaseSync) {
  locks.delete(lock)
  lock.close()
}

const FOLDER_START = 'brindlewick-'

/** Socket paths are short, so they can't lie in the data folder; a folder of its own keeps others out. */
function newAddress() {
  if (process.platform === 'win32') return `\\\\.\\pipe\\${FOLDER_START}${crypto.randomUUID()}`
  return join(mkdtempSync(join(tmpdir(), FOLDER_START)), 'socket')
}

/** Only a folder that `newAddress` made: the address may come from a file. */
function removeAddress(address: string) {
  const folder = dirname(address)
  if (dirname(folder) !== tmpdir() || !basename(folder).startsWith(FOLDER_START)) return
  rmSync(folder, { recursive: true, force: true })
}

async function listen(address: string, onSecondStart: (args: string[]) => void): Promise<Server> {
  const server = createServer({ allowHalfOpen: true }, async (socket) => {
    try {
      // By itself, the reading would close the socket before it is answered.
      const pieces = await Array.fromAsync(socket.iterator({ destroyOnReturn: false }))
      const args: unknown = JSON.parse(Buffer.concat(pieces).toString())
      if (Array.isArray(args)) onSecondStart(args.map(String))
      socket.end('taken')
    } catch (error) {
      console.warn('[instance] Another start could not hand over its arguments:', error)
      socket.destroy()
    }
  })
  server.listen(address)
  await once(server, 'listening')
  return server
}

/** False while nobody takes the arguments: the other copy may be starting, about to end, or stuck. */
async function handOver(
  addressFile: string,
  args: readonly string[],
  patienceMs: number,
): Promise<boolean> {
  try {
    const socket = connect(readFileSync(addressFile, 'utf8'))
    // The system takes the connection also for a program that stands still.
    socket.setTimeout(patienceMs, () => socket.destroy())
    socket.end(JSON.stringify(args))
    return Buffer.concat(await socket.toArray()).toString() === 'taken'
  } catch {
    return false
  }
}
