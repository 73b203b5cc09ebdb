/**
 * The one server of the local model: started when a request needs it, lent while requests run,
 * stopped after a while without any.
 */

import { randomBytes } from 'node:crypto'
import { existsSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import type { LocalRuntimeStatus, RunTimings } from '../../../shared/ai/localModel.ts'
import { logDiagnosticsEvent } from '../../log/log.ts'
import {
  LOCAL_RUNTIME_MESSAGES,
  LocalRuntimeError,
  type LocalRuntimeErrorKind,
  type LocalRuntimeLease,
} from '../localModel.ts'
import { findInstalledModel, type InstalledModel } from './modelsFolder.ts'
import { findFreePort } from './processes.ts'
import { llamaServerArgs, llamaServerEnv, type ServerCommand } from './release.ts'
import { endRecordedServer, removeServerRecord, writeServerRecord } from './serverRecord.ts'
import { PortTaken, ServerRun } from './serverRun.ts'

export const IDLE_STOP_MS = 10 * 60_000
const HEALTH_TIMEOUT_MS = 120_000
const HEALTH_POLL_MS = 250
const PROBE_TIMEOUT_MS = 2000
/**
 * A port is found free before the server takes it, so another program can get in between. One more
 * launch with a new port is allowed for that, and for no other failure.
 */
const MOST_LAUNCHES = 2

type RuntimeDeps = {
  dataFolder: () => string
  resolveCommand(runtime: InstalledModel['runtime']): ServerCommand | null
  /** The program that runs scripts, and the script that guards the server. */
  watchdog: { program: string; script: string }
  fetch: typeof fetch
  threads(): Promise<number>
  /** The sentence for a computer that is too small, or null. */
  hardwareRefusal(): Promise<string | null>
  /** Null: the server stays up until the end. */
  idleMinutes(): number | null
  /** Ten minutes, but for tests. */
  idleMs?: number
  healthTimeoutMs?: number
}

/** A server that was stopped before it was up: no failure, though nobody can use it. */
class StoppedMeanwhile extends LocalRuntimeError {}

/**
 * What a request needs to reach one launch. Each launch gets its own port and token, so an
 * endpoint is of no use after its run.
 */
type Endpoint = { port: number; token: string; model: InstalledModel }

/**
 * `acquire` and `warmUp` both go through `#ensureRunning`, which shares one start among all who
 * ask. `#run` is the current process and `#endpoint` is set only once it has answered as healthy;
 * `#forget` clears both together. Callbacks and leases keep the run they belong to and compare it
 * with `#run`, so that an old process can't change the state of a newer one.
 */
export class LocalRuntime {
  readonly #deps: RuntimeDeps
  #run: ServerRun | null = null
  /** The last start, also after it failed: its output tells why. */
  #launched: ServerRun | null = null
  #endpoint: Endpoint | null = null
  #starting: Promise<Endpoint> | null = null
  /**
   * Requests that hold the server or wait for its start. The idle timer is armed only while this
   * is 0.
   */
  #leases = 0
  /** How often it was stopped: a start that was on its way gives up. */
  #stops = 0
  #idleTimer: NodeJS.Timeout | undefined
  #idleSince = Date.now()
  /**
   * The setting as the idle timer last saw it, so that a change elsewhere in the settings doesn't
   * arm it anew.
   */
  #idleMinutesSeen: number | null = 10
  /**
   * Failures in a row. A lease that is released while its server is still up sets this back to 0.
   */
  #failures = 0
  #lastError: { message: string; details: string } | null = null
  #lastRun: RunTimings | null = null

  constructor(deps: RuntimeDeps) {
    this.#deps = deps
  }

  installedModel(): InstalledModel | null {
    return findInstalledModel(this.#deps.dataFolder())
  }

  /** What can be known without starting anything. */
  check(): InstalledModel {
    const model = this.installedModel()
    if (!model) throw new LocalRuntimeError('notInstalled')
    if (model.problem) throw new LocalRuntimeError('modelDamaged')
    const { resolveCommand, watchdog } = this.#deps
    if (!resolveCommand(model.runtime) || !existsSync(watchdog.script)) {
      throw new LocalRuntimeError('runtimeMissing')
    }
    return model
  }

  async acquire(): Promise<LocalRuntimeLease> {
    // Counted before the wait, so that the idle timer armed at the end of a start finds a lease
    // and stays off. A failed start gives the count back.
    this.#leases++
    clearTimeout(this.#idleTimer)
    let endpoint: Endpoint
    try {
      endpoint = await this.#ensureRunning()
    } catch (error) {
      this.#leases--
      this.#armIdle()
      throw error
    }
    // The lease stays with this run. If the server is replaced later, `release` and
    // `stoppedUnexpectedly` still speak of the one that served the request.
    const run = this.#run
    let isHeld = true
    return {
      baseUrl: `http://127.0.0.1:${endpoint.port}/v1`,
      token: endpoint.token,
      model: endpoint.model.name,
      release: () => {
        // A second release does nothing; otherwise it would take away the lease of another
        // request, and the server could stop beneath it.
        if (!isHeld) return
        isHeld = false
        this.#leases--
        if (run === this.#run && !run?.exited) this.#failures = 0
        this.#armIdle()
      },
      // True only for a process that ended by itself. One ended through `stop` has `stopping` set
      // and doesn't count.
      stoppedUnexpectedly: () => run?.exited === true && !run.stopping,
    }
  }

  /** Starts the server in the background. No request would tell of a failure, so the settings do. */
  warmUp() {
    if (!this.installedModel()) return
    // It takes no lease, so the idle time begins as soon as the server is up. A failure is shown
    // at the first time here, without the threshold of `#recordFailure`. The details stay empty
    // when the start failed before a process was launched.
    this.#ensureRunning().catch((error) => {
      if (error instanceof StoppedMeanwhile) return
      const message =
        error instanceof LocalRuntimeError ? error.message : LOCAL_RUNTIME_MESSAGES.startFailed
      this.#lastError = { message, details: this.#launched?.output.join('\n') ?? '' }
    })
  }

  /** Never waits for the process to end. */
  stop() {
    // Raised even when there is no run: a start may still be looking for a port, and it compares
    // this number before it launches.
    this.#stops++
    clearTimeout(this.#idleTimer)
    const run = this.#run
    // Forgotten before it is stopped, so that `#runEnded` later finds a run that is no longer
    // current and leaves the state alone.
    this.#forget()
    if (!run) return
    run.stop()
    logDiagnosticsEvent('info', 'model', 'Local model stopped')
  }

  /** The model's file is about to go: nothing may hold it open, and its troubles are over. */
  releaseModel() {
    this.stop()
    this.#failures = 0
    this.#lastError = null
    this.#lastRun = null
  }

  recordRun({ timeToFirstTokenMs, totalMs }: RunTimings) {
    // Whole milliseconds, never below 0: 812.6 becomes 813, and -3 becomes 0.
    const whole = (ms: number) => Math.max(0, Math.round(ms))
    this.#lastRun = { timeToFirstTokenMs: whole(timeToFirstTokenMs), totalMs: whole(totalMs) }
  }

  status(): LocalRuntimeStatus {
    const model = this.installedModel()
    const error = this.#lastError
    // Fields without a value are left out instead of being set to undefined. A size of 0 bytes is
    // left out too.
    return {
      installed: model !== null,
      running: this.#endpoint !== null,
      modelVersion: model?.version ?? null,
      ...(model?.bytes && { modelBytes: model.bytes }),
      ...(model?.credit && { modelCredit: { ...model.credit } }),
      ...(model && {
        modelToolLevel: model.toolLevel,
        modelRuntime: model.runtime,
        modelName: model.name,
      }),
      ...(error && { lastError: error.message }),
      ...(error?.details && { lastErrorDetails: error.details }),
      ...(this.#lastRun && { lastRun: { ...this.#lastRun } }),
    }
  }

  /** A shorter time may end the server at once. */
  idleSettingChanged() {
    if (!this.#run || this.#leases > 0) return
    // Counts from when the server fell idle, not from now. After 6 idle minutes, a change from 10
    // minutes to 5 leaves no time, and the server stops on the next timer turn.
    if (this.#deps.idleMinutes() !== this.#idleMinutesSeen) this.#armIdle(this.#idleSince)
  }

  /** For the start: ends a server of ours that outlived an earlier run. */
  async cleanupStale() {
    // The recorded server may have run with either runtime, so the programs of both are passed on.
    // A runtime without a command adds nothing to the list.
    const programs = (['processor', 'graphics'] as const).flatMap(
      (runtime) => this.#deps.resolveCommand(runtime)?.exePath ?? [],
    )
    await endRecordedServer(this.#deps.dataFolder(), programs)
  }

  #ensureRunning(): Promise<Endpoint> {
    if (this.#endpoint && !this.#run?.exited) return Promise.resolve(this.#endpoint)
    // Requests that arrive during a start wait for the same promise and fail with the same error.
    // It is cleared in either case, so the next request can try again.
    this.#starting ??= this.#start().finally(() => {
      this.#starting = null
    })
    return this.#starting
  }

  async #start(): Promise<Endpoint> {
    // Cleared first, so that a start refused before its launch doesn't show the output of an
    // earlier one.
    this.#launched = null
    // Remembered for all launches of this start. What is refused before the loop isn't counted as
    // a failure of the server.
    const stops = this.#stops
    const model = this.check()
    const refusal = await this.#deps.hardwareRefusal()
    if (refusal) throw new LocalRuntimeError('tooSmall', refusal)
    const command = this.#deps.resolveCommand(model.runtime)
    if (!command) throw new LocalRuntimeError('runtimeMissing')
    const threads = await this.#deps.threads()
    const startedAt = performance.now()

    for (let launch = 1; ; launch++) {
      const endpoint = { port: await findFreePort(), token: randomBytes(32).toString('hex'), model }
      // A stop during the waits above found no process to end, so the start has to notice it here,
      // before it launches one.
      if (stops !== this.#stops) throw new StoppedMeanwhile('crashed')
      const run = this.#launch(command, endpoint, threads)
      try {
        await this.#waitForHealth(run, endpoint)
      } catch (error) {
        // A stop that was asked for is neither counted nor logged as a problem.
        if (error instanceof StoppedMeanwhile) throw error
        if (error instanceof PortTaken && launch < MOST_LAUNCHES) continue
        const failure =
          error instanceof LocalRuntimeError ? error : new LocalRuntimeError('startFailed')
        this.#recordFailure(failure.kind, run.output)
        throw failure
      }
      const took = Math.round(performance.now() - startedAt)
      const started = `Local model started: ${model.name} (${model.runtime}), ${took} ms`
      logDiagnosticsEvent('info', 'model', started)
      // Set only now, after the health check, because `#ensureRunning` hands it out without any
      // further test.
      this.#endpoint = endpoint
      this.#lastError = null
      // Starts the clock for a warm-up, which holds no lease. While a request is waiting this arms
      // nothing.
      this.#armIdle()
      return endpoint
    }
  }

  #launch(command: ServerCommand, { port, token, model }: Endpoint, threads: number): ServerRun {
    const { watchdog } = this.#deps
    // The watchdog gets the command as JSON in its arguments, with this process as the parent. The
    // token goes by the environment instead, since command lines can be seen in process lists.
    const job = {
      parentPid: process.pid,
      command: command.command,
      args: [...command.args, ...llamaServerArgs(model, { port, threads })],
    }
    const args = [watchdog.script, JSON.stringify(job)]
    const run = new ServerRun(watchdog.program, args, llamaServerEnv(process.env, token), {
      onServer: (pid) =>
        writeServerRecord(this.#deps.dataFolder(), { pid, exePath: command.exePath }),
      // `run` is assigned only when the constructor has returned, so `onExit` must not be called
      // during construction.
      onExit: () => this.#runEnded(run),
    })
    this.#run = run
    this.#launched = run
    return run
  }

  async #waitForHealth(run: ServerRun, { port, token }: Endpoint) {
    const deadline = performance.now() + (this.#deps.healthTimeoutMs ?? HEALTH_TIMEOUT_MS)
    for (;;) {
      // Looked at before `hasEnded`, because a process that was stopped also ends, and that
      // shouldn't be told as a failure.
      if (run.stopping) throw new StoppedMeanwhile('crashed')
      if (run.hasEnded) throw run.failure()
      if (performance.now() > deadline) {
        run.stop()
        // Forgotten here, so its late exit is ignored by `#runEnded`. The failure is counted once,
        // in `#start`.
        if (run === this.#run) this.#forget()
        throw new LocalRuntimeError('timedOut')
      }
      const isUp = await this.#answers(port, token)
      // The process can end or be stopped while the probe is under way, so a good answer alone
      // isn't enough.
      if (isUp && !run.hasEnded && !run.stopping) {
        run.healthy = true
        return
      }
      await sleep(HEALTH_POLL_MS)
    }
  }

  async #answers(port: number, token: string): Promise<boolean> {
    try {
      const response = await this.#deps.fetch(`http://127.0.0.1:${port}/health`, {
        headers: { Authorization: `Bearer ${token}` },
        signal: AbortSignal.timeout(PROBE_TIMEOUT_MS),
      })
      // Only the status matters. Cancelling the body lets go of the connection.
      await response.body?.cancel()
      return response.status === 200
    } catch {
      return false // It isn't listening yet.
    }
  }

  #runEnded(run: ServerRun) {
    if (run !== this.#run) return
    clearTimeout(this.#idleTimer)
    this.#forget()
    // Only a crash after the server was up is recorded here. One that ends earlier is found by
    // `#waitForHealth` and recorded in `#start`, so it isn't counted twice.
    if (run.healthy && !run.stopping) this.#recordFailure('crashed', run.output)
  }

  #forget() {
    this.#run = null
    this.#endpoint = null
    removeServerRecord(this.#deps.dataFolder())
  }

  /** One failure is told to the request that met it; from the second on, the settings show it. */
  #recordFailure(kind: LocalRuntimeErrorKind, lines: readonly string[]) {
    logDiagnosticsEvent('warn', 'model', `Local model problem: ${kind}`)
    this.#failures++
    if (this.#failures < 2) return
    this.#lastError = { message: LOCAL_RUNTIME_MESSAGES[kind], details: lines.join('\n') }
  }

  /**
   * Replaces any timer that is running. `since` is when the idle time began, which lies in the
   * past only when the setting was changed.
   */
  #armIdle(since = Date.now()) {
    clearTimeout(this.#idleTimer)
    if (this.#leases > 0 || !this.#run) return
    this.#idleSince = since
    const minutes = this.#deps.idleMinutes()
    this.#idleMinutesSeen = minutes
    if (minutes === null) return
    // `idleMs` stands for ten minutes, and the setting takes its share of it: 5 minutes give
    // 600000 * 5 / 10 = 300000 ms. Tests can shorten the base and keep the proportion.
    const delay = ((this.#deps.idleMs ?? IDLE_STOP_MS) * minutes) / 10
    const left = Math.max(0, delay - (Date.now() - since))
    // Unreferenced, so that the timer alone doesn't keep the process alive. The leases are looked
    // at once more when it fires.
    this.#idleTimer = setTimeout(() => {
      if (this.#leases === 0) this.stop()
    }, left).unref()
  }
}
