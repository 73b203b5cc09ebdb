import { execFile } from 'node:child_process'
import { SUPPORT_EMAIL } from '../../shared/addresses.ts'
import { API_BASE_PATH } from '../../shared/apiAddress.ts'
import { API_INSTANCE_ID } from './health.ts'

/** Why the API's port can't be used. */
export type PortProblem =
  { kind: 'brindlewick' | 'reserved' | 'unknown' } | { kind: 'program'; name: string | null }

/** The short reason, as the diagnostics report gives it. */
export const PORT_PROBLEM_TEXT: Record<PortProblem['kind'], string> = {
  brindlewick: 'another copy of Brindlewick has it',
  program: 'another program has it',
  reserved: 'Windows has set it aside',
  unknown: 'reason unknown',
}

export type PortDeps = {
  platform: NodeJS.Platform
  pid: number
  instanceId: string
  fetch: typeof fetch
  /** Runs a program and gives what it printed, or nothing when it failed. */
  runCommand: (file: string, args: string[]) => Promise<string>
}

const PORT_DEPS: PortDeps = {
  platform: process.platform,
  pid: process.pid,
  instanceId: API_INSTANCE_ID,
  fetch,
  runCommand: runWindowsCommand,
}

/** Whether a server could not listen because the port is taken or forbidden. */
export function isPortRefused(error: unknown): boolean {
  const { code, syscall } = (error ?? {}) as NodeJS.ErrnoException
  // A file that may not be read fails with the same code.
  return syscall === 'listen' && (code === 'EADDRINUSE' || code === 'EACCES')
}

export async function diagnosePortProblem(
  port: number,
  deps: PortDeps = PORT_DEPS,
): Promise<PortProblem> {
  const answer = await askHealth(deps, port)
  if (answer === 'brindlewick') return { kind: 'brindlewick' }
  const found = deps.platform === 'win32' ? await askWindows(deps, port) : null
  if (found) return found
  return answer === 'other' ? { kind: 'program', name: null } : { kind: 'unknown' }
}

async function askWindows(deps: PortDeps, port: number): Promise<PortProblem | null> {
  const sockets = await deps.runCommand('netstat', ['-ano', '-p', 'TCP'])
  const pid = findListenerPid(sockets, port, deps.pid)
  if (pid === 4) return { kind: 'program', name: null } // Windows itself
  if (pid !== null) {
    const row = await deps.runCommand('tasklist', ['/FI', `PID eq ${pid}`, '/FO', 'CSV', '/NH'])
    return { kind: 'program', name: parseTasklistName(row) }
  }
  const range = ['interface', 'ipv4', 'show', 'excludedportrange', 'protocol=tcp']
  const excluded = parseExcludedRanges(await deps.runCommand('netsh', range))
  const isReserved = excluded.some(([first, last]) => first <= port && port <= last)
  return isReserved ? { kind: 'reserved' } : null
}

/** Who answers on the port: nobody (or we ourselves), another copy of ours, something else. */
async function askHealth(
  deps: Pick<PortDeps, 'fetch' | 'instanceId'>,
  port: number,
): Promise<'none' | 'brindlewick' | 'other'> {
  const address = `http://127.0.0.1:${port}${API_BASE_PATH}/health`
  const signal = AbortSignal.timeout(2000)
  let response: Response
  try {
    response = await deps.fetch(address, { signal })
  } catch {
    return 'none'
  }
  try {
    const answer = await response.json()
    if (answer.instanceId === deps.instanceId) return 'none'
    const isOurs = answer.status === 'ok' && typeof answer.version === 'string'
    return isOurs ? 'brindlewick' : 'other'
  } catch {
    return signal.aborted ? 'none' : 'other'
  }
}

// The words of these commands follow the system's language; only the columns are relied on.

export function findListenerPid(output: string, port: number, ownPid: number): number | null {
  for (const line of output.split(/\r?\n/)) {
    const columns = line.trim().split(/\s+/)
    if (columns.length < 4 || columns[0].toUpperCase() !== 'TCP') continue
    const [, local, remote] = columns
    const isListening = remote === '0.0.0.0:0' || remote === '[::]:0'
    const pid = Number(columns.at(-1))
    if (!local.endsWith(`:${port}`) || !isListening) continue
    if (Number.isInteger(pid) && pid > 0 && pid !== ownPid) return pid
  }
  return null
}

export function parseTasklistName(output: string): string | null {
  return output.match(/^"([^"]*)"/m)?.[1].replace(/\.exe$/i, '') ?? null
}

export function parseExcludedRanges(output: string): [number, number][] {
  return [...output.matchAll(/^[ \t]*(\d+)[ \t]+(\d+)/gm)].map((range) => [
    Number(range[1]),
    Number(range[2]),
  ])
}

function runWindowsCommand(file: string, args: string[]): Promise<string> {
  return new Promise((resolve) => {
    execFile(file, args, { timeout: 5000, windowsHide: true }, (error, stdout) =>
      resolve(error ? '' : stdout),
    )
  })
}

export function portProblemMessage(port: number, problem: PortProblem): string {
  const support = `If it keeps happening, contact ${SUPPORT_EMAIL}.`
  switch (problem.kind) {
    case 'brindlewick':
      return 'Another copy of Brindlewick is already open on this computer. Close it, then open Brindlewick again.'
    case 'program':
      return problem.name
        ? `Another program on this computer, ${problem.name}, is using port ${port}, which Brindlewick needs. Close ${problem.name}, then open Brindlewick again.`
        : `Another program on this computer is using port ${port}, which Brindlewick needs. Close that program, or restart your computer, then open Brindlewick again. ${support}`
    case 'reserved':
      return `Windows has set aside port ${port}, which Brindlewick needs, for its own use. Restart your computer, then open Brindlewick again. ${support}`
    case 'unknown':
      return `Brindlewick couldn't open port ${port}, which it needs. Restart your computer, then open Brindlewick again. ${support}`
  }
}
