/**
 * Only one copy of the application uses a data folder. The holder keeps a lock that the system
 * frees even after a kill, and listens where the address file says; others hand it their arguments.
 */

import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { connect, createServer, type Server } from 'node:net'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { setTimeout as wait } from 'node:timers/promises'

export interface SingleInstance {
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
): Promise<SingleInstance | null> {
  mkdirSync(dataFolder, { recursive: true })
  const addressFile = join(dataFolder, 'instance-address')
  const lock = takeLock(join(dataFolder, LOCK_FILE))
  if (!lock) {
    await handOver(addressFile, args)
    return null
  }
  // A killed copy leaves its address behind, and whoever finds that one waits for ours.
  const address = newAddress()
  const server = await listen(address, onSecondStart)
  writeFileSync(addressFile, address, { mode: 0o600 })
  return {
    release() {
      rmSync(addressFile, { force: true })
      server.close() // also removes the socket
      if (process.platform !== 'win32') rmSync(dirname(address), { recursive: true, force: true })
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

/** Socket paths are short, so they can't lie in the data folder; a folder of its own keeps others out. */
function newAddress() {
  if (process.platform === 'win32') return `\\\\.\\pipe\\brindlewick-${crypto.randomUUID()}`
  return join(mkdtempSync(join(tmpdir(), 'brindlewick-')), 'socket')
}

function readAddress(addressFile: string): string | null {
  try {
    return readFileSync(addressFile, 'utf8')
  } catch {
    return null // nobody listens yet
  }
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

async function handOver(addressFile: string, args: readonly string[]) {
  // The other copy may have started a moment ago and not listen yet.
  for (let tries = 50; ; tries--) {
    try {
      return await send(readAddress(addressFile) ?? '', JSON.stringify(args))
    } catch (error) {
      if (tries === 0)
        throw new Error('Brindlewick is running but does not answer.', { cause: error })
      await wait(100)
    }
  }
}

async function send(address: string, text: string) {
  if (!address) throw new Error('No address yet')
  const socket = connect(address)
  socket.end(text)
  const answer = Buffer.concat(await socket.toArray()).toString()
  if (answer !== 'taken') throw new Error('The arguments were not taken')
}
