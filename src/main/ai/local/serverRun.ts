import { type ChildProcess, spawn } from 'node:child_process'
import { LocalRuntimeError } from '../localModel.ts'
import { killPid } from './processes.ts'

const OUTPUT_LINES_KEPT = 20

/** Windows tells a missing library, and refused access, by the exit code of the program. */
const LIBRARY_NOT_FOUND = 0xc0000135
const ACCESS_DENIED = 0xc0000022

const BIND_FAILURE = /couldn'?t bind|failed to bind|address already in use|EADDRINUSE/i
const MEMORY_FAILURE =
  /out of memory|failed to allocate|unable to allocate|cannot allocate|bad_alloc|not enough memory|insufficient memory/i

const MODEL_FAILURE =
  /error loading model|failed to load model|corrupted or incomplete|invalid magic/i
const SERVER_ENDS_WITHIN_MS = 2000

/** The server could not have its port: another one may do. */
export class PortTaken extends Error {}

type Events = {
  /** The server itself runs; its watchdog may be killed apart from it. */
  onServer(pid: number): void
  onExit(): void
}

/** One launch of the server behind its watchdog, and what it has said so far. */
export class ServerRun {
  exited = false
  healthy = false
  stopping = false
  readonly #watchdog: ChildProcess
  #serverPid: number | null = null
  #serverExited = false
  #spawnErrorCode: string | null = null
  readonly #lines: string[] = []
  #partialLine = ''
  #exitCode: number | null = null

  constructor(program: string, args: readonly string[], env: NodeJS.ProcessEnv, events: Events) {
    this.#watchdog = spawn(program, args, {
      stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
      env,
      windowsHide: true,
    })
    const ended = () => {
      if (this.exited) return
      this.exited = true
      events.onExit()
    }
    this.#watchdog.stdout?.on('data', (chunk) => this.#collect(String(chunk)))
    this.#watchdog.stderr?.on('data', (chunk) => this.#collect(String(chunk)))
    this.#watchdog.on('message', (message) => this.#hear(message as Message, events))
    this.#watchdog.on('error', (error: NodeJS.ErrnoException) => {
      this.#spawnErrorCode = error.code ?? 'UNKNOWN'
      ended()
    })
    // One that was killed leaves a server that nobody guards, and that holds the outputs open.
    this.#watchdog.on('exit', (code) => {
      if (code === 0 || this.#serverPid === null) return
      this.#killServer()
      // It would finish its answers first, and ask for nothing twice: it can lock up then.
      const pid = this.#serverPid
      setTimeout(() => killPid(pid, 'SIGKILL'), SERVER_ENDS_WITHIN_MS).unref()
      ended()
    })
    // Its output may still be on the way when the process has ended.
    this.#watchdog.on('close', ended)
  }

  /** The last lines of both outputs. */
  get output(): string[] {
    const partial = this.#partialLine.trim() === '' ? [] : [this.#partialLine]
    return [...this.#lines, ...partial].slice(-OUTPUT_LINES_KEPT)
  }

  get hasEnded(): boolean {
    return this.exited || this.#spawnErrorCode !== null
  }

  stop() {
    this.stopping = true
    // It may have gone meanwhile.
    if (this.#watchdog.connected) this.#watchdog.send({ type: 'stop' }, () => {})
    this.#killServer()
  }

  /** Why it didn't come up. */
  failure(): LocalRuntimeError | PortTaken {
    if (this.#spawnErrorCode === 'ENOENT') return new LocalRuntimeError('runtimeMissing')
    if (this.#spawnErrorCode === 'EACCES' || this.#spawnErrorCode === 'EPERM') {
      return new LocalRuntimeError('blocked')
    }
    if (this.#spawnErrorCode) return new LocalRuntimeError('startFailed')
    const output = this.output.join('\n')
    if (BIND_FAILURE.test(output)) return new PortTaken()
    if (MEMORY_FAILURE.test(output)) return new LocalRuntimeError('noMemory')
    // It says so after a lack of memory, too.
    if (MODEL_FAILURE.test(output)) return new LocalRuntimeError('modelDamaged')
    const status = (this.#exitCode ?? 0) >>> 0
    if (status === LIBRARY_NOT_FOUND) return new LocalRuntimeError('runtimeMissing')
    return new LocalRuntimeError(status === ACCESS_DENIED ? 'blocked' : 'startFailed')
  }

  #killServer() {
    if (this.#serverPid !== null && !this.#serverExited) killPid(this.#serverPid)
  }

  #hear(message: Message, { onServer }: Events) {
    if (message.type === 'spawned' && typeof message.pid === 'number') {
      this.#serverPid = message.pid
      if (!this.stopping) onServer(message.pid)
    } else if (message.type === 'spawn-error') {
      this.#spawnErrorCode = typeof message.code === 'string' ? message.code : 'UNKNOWN'
    } else if (message.type === 'exit') {
      this.#serverExited = true
      this.#exitCode = typeof message.code === 'number' ? message.code : null
    }
  }

  #collect(chunk: string) {
    const lines = (this.#partialLine + chunk).split(/\r?\n/)
    this.#partialLine = lines.pop() ?? ''
    this.#lines.push(...lines.filter((line) => line.trim() !== ''))
    this.#lines.splice(0, this.#lines.length - OUTPUT_LINES_KEPT)
  }
}

type Message = { type?: unknown; pid?: unknown; code?: unknown }
