/**
 * The model that runs on this computer, as requests, status and start-up use it. The
 * folder `local/` has the real one; `start.ts` puts it in its place.
 */
import type { LocalModelStatus, ModelToolLevel, RunTimings } from '../../shared/ai/localModel.ts'

export type LocalModel = {
  /** Read afresh from the disk at each call; null when none is installed. */
  installed(): InstalledModelFacts | null
  /** Fails with a `LocalRuntimeError` when no start could succeed. It starts nothing. */
  check(): void
  /** Starts the server where it isn't up, and keeps it up until the lease is released. */
  acquire(): Promise<LocalRuntimeLease>
  /** Starts the server in the background; never fails. */
  warmUp(): void
  /** Keeps how long the last rewrite took, for the settings. */
  recordRun(timings: RunTimings): void
  /** Waits for nothing and measures nothing. */
  status(): LocalModelStatus
  /** With the models on offer and what this computer makes of them. */
  statusWithOffers(options: { waitForCatalog: boolean }): Promise<LocalModelStatus>
}

type InstalledModelFacts = {
  name: string
  /** What it can read and write in one request, in tokens. */
  contextSize: number
  toolLevel: ModelToolLevel
}

/** The running server, lent to one request. */
export type LocalRuntimeLease = {
  /** Of its OpenAI-style API. */
  baseUrl: string
  token: string
  /** The installed model's name. */
  model: string
  /** Only the first call counts. */
  release(): void
  /** The server that served this lease ended without being asked to. */
  stoppedUnexpectedly(): boolean
}

export const LOCAL_RUNTIME_MESSAGES = {
  tooSmall:
    "This computer doesn't have enough processor cores or memory for the local model. It needs at least 4 cores and 8 GB.",
  notInstalled:
    "The local model isn't downloaded yet. Download it in Settings → AI & connected apps first.",
  runtimeMissing:
    "Some of the local model's files are missing. Reinstall Brindlewick to restore the local model's files.",
  blocked:
    "The local model couldn't start because security software on this computer blocked it. Allow Brindlewick in your security software, then try again.",
  noMemory:
    "The local model couldn't start because this computer doesn't have enough free memory. Close some programs and try again.",
  startFailed:
    "The local model couldn't start. Security software may have blocked it, or this computer may not have enough free memory. Close some programs and try again.",
  timedOut: 'The local model took too long to start. Try again in a moment.',
  crashed: 'The local model stopped unexpectedly. Try again.',
  modelDamaged:
    "The local model's download is damaged. Remove it and download it again in Settings → AI & connected apps.",
}

export type LocalRuntimeErrorKind = keyof typeof LOCAL_RUNTIME_MESSAGES

export class LocalRuntimeError extends Error {
  override readonly name = 'LocalRuntimeError'
  readonly kind: LocalRuntimeErrorKind

  constructor(kind: LocalRuntimeErrorKind, message = LOCAL_RUNTIME_MESSAGES[kind]) {
    super(message)
    this.kind = kind
  }
}

const notInstalled: LocalModel = {
  installed: () => null,
  check() {
    throw new LocalRuntimeError('notInstalled')
  },
  async acquire() {
    throw new LocalRuntimeError('notInstalled')
  },
  warmUp() {},
  recordRun() {},
  status: () => ({
    installed: false,
    running: false,
    modelVersion: null,
    modelNames: {},
    download: { state: 'idle', bytes: 0, total: 0, bytesPerSecond: 0 },
  }),
  statusWithOffers: async () => ({ ...notInstalled.status(), available: [] }),
}

let current = notInstalled

export function localModel(): LocalModel {
  return current
}

/** Null: there is none, as in a back end that never set one. */
export function setLocalModel(model: LocalModel | null) {
  current = model ?? notInstalled
}
