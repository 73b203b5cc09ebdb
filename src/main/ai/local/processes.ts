/*
 * Asks the operating system about processes and ports, and ends a process by its number. Where
 * there is no /proc link to read, processPath goes through readCommand, whose empty string for a
 * failed command becomes null. A number alone doesn't identify a process, so endRecordedServer
 * compares the path with isSamePath before it calls killPid.
 */
import { execFile } from 'node:child_process'
import { once } from 'node:events'
import { readlinkSync } from 'node:fs'
import type { AddressInfo } from 'node:net'
import { createServer } from 'node:net'

const READ_TIMEOUT_MS = 5000

/** What a short command prints; empty when it fails or takes too long. */
export function readCommand(command: string, args: readonly string[]): Promise<string> {
  const options = { timeout: READ_TIMEOUT_MS, windowsHide: true }
  return new Promise((resolve) => {
    execFile(command, args, options, (error, output) => resolve(error ? '' : output.trim()))
  })
}

export async function findFreePort(): Promise<number> {
  // Port 0 lets the system choose. The number is free just until someone else takes it after the
  // close, so the caller must cope with a failed bind.
  const server = createServer().unref().listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  server.close()
  if (port === 0) throw new Error('No free port.')
  return port
}

/** The program of a process that is alive, or null. */
export async function processPath(pid: number): Promise<string | null> {
  try {
    // Signal 0 delivers nothing, but it throws when there is no such process, which ends as null.
    process.kill(pid, 0)
    if (process.platform === 'win32') {
      const path = `(Get-Process -Id ${pid} -ErrorAction SilentlyContinue).Path`
      const args = ['-NoProfile', '-NonInteractive', '-Command', path]
      return (await readCommand('powershell.exe', args)) || null
    }
    if (process.platform === 'darwin') {
      return (await readCommand('ps', ['-p', String(pid), '-o', 'comm='])) || null
    }
    return readlinkSync(`/proc/${pid}/exe`)
  } catch {
    return null
  }
}

export function killPid(
  pid: number,
  signal = process.platform === 'darwin' ? 'SIGKILL' : 'SIGTERM',
) {
  try {
    process.kill(pid, signal)
  } catch {} // It has gone.
}

export function isSamePath(a: string, b: string): boolean {
  const ignoresCase = process.platform === 'win32' || process.platform === 'darwin'
  return ignoresCase ? a.toLowerCase() === b.toLowerCase() : a === b
}
