/**
 * When passes run: shortly after a change here or in a folder, and every so often. Those of different
 * libraries run side by side, so that a folder which hangs holds up its own library alone.
 */

import { setTimeout as wait } from 'node:timers/promises'
import type { SyncStatus } from '../../shared/schemas/sharing.ts'
import { errorKind, libraryLogLabel, logDiagnosticsEvent } from '../log/log.ts'
import { getDb } from '../storage/database.ts'
import { getLibrary } from '../storage/libraries.ts'
import { longWritesEnd } from '../storage/longTransaction.ts'
import { syncedLibraryIds } from './answers/syncStatus.ts'
import { waitingCount } from './changes/items/outbox.ts'
import { finishResync } from './flows/folders.ts'
import { finishSharingName } from './flows/memberActions.ts'
import { retryFailedWatches, unwatchAll, watchedLibraries, watchFolder } from './folderWatchers.ts'
import { librariesWithCollisions } from './pages/others/refusedLines.ts'
import { type PassTally, takePassTally } from './pages/others/tally.ts'
import { syncLibrary } from './pass.ts'
import { StoppedError, stopLongWork } from './slices.ts'

const FOCUSED_INTERVAL_MS = 30 * 1000
const BACKGROUND_INTERVAL_MS = 5 * 60 * 1000
const LOCAL_DEBOUNCE_MS = 150
const WATCH_DEBOUNCE_MS = 750
const LAST_WRITES_MS = 5000
const LAST_PASS_MS = 1000
const LONGEST_STOP_MS = 500
/** While nothing happens in a library, the log says so only now and then. */
const IDLE_LOG_EVERY_MS = 30 * 60 * 1000

let isRunning = false
let isFocused = true
let interval: NodeJS.Timeout | undefined
/** By library: the pass that a change has set off, once nothing more changes. */
const pending = new Map<string, NodeJS.Timeout>()

export function startSyncScheduler() {
  if (isRunning) return
  isRunning = true
  stopLongWork(false)
  restartInterval()
  void syncAll()
}

/**
 * Before the library closes. What was changed last is still written and leaves, as far as a moment
 * reaches. Then passes end at their next pause; one over a folder that hangs doesn't.
 */
export async function stopSyncScheduler() {
  await endWithin(LAST_WRITES_MS, [longWritesEnd()])
  isRunning = false
  clearInterval(interval)
  for (const timer of pending.values()) clearTimeout(timer)
  unwatchAll()
  const due = [...pending.keys(), ...passes.keys()]
  pending.clear()
  await endWithin(LAST_PASS_MS, due.filter((id) => waitingCount(getDb(), id) > 0).map(passOf))
  stopLongWork(true)
  await endWithin(
    LONGEST_STOP_MS,
    Array.from(passes.values(), ({ running }) => running),
  )
}

async function endWithin(ms: number, work: readonly Promise<void>[]) {
  if (work.length === 0) return
  await Promise.race([Promise.all(work), wait(ms, undefined, { ref: false })])
}

/** Whoever looks at the window sees what others do soon. */
export function setAppFocused(focused: boolean) {
  if (focused === isFocused) return
  isFocused = focused
  if (!isRunning) return
  restartInterval()
  if (focused) void syncAll()
}

/** Ends with the last of the passes. Never fails. */
export async function syncAll() {
  watchLibraryFolders()
  await Promise.all(syncedLibraryIds().map(passOf))
}

/** After a commit that changed a library here. */
export function localChange(libraryId: string) {
  schedule(libraryId, LOCAL_DEBOUNCE_MS)
}

/** After a library's folder was connected, changed or given up. */
export function watchLibraryFolders() {
  retryFailedWatches()
  for (const libraryId of new Set([...watchedLibraries(), ...syncedLibraryIds()])) {
    watchLibrary(libraryId)
  }
}

function watchLibrary(libraryId: string) {
  const library = getLibrary(libraryId)
  // Where the last pass has reached the folder, a watch opens at once.
  const folder = isRunning && library?.connected ? library.location : null
  watchFolder(libraryId, folder, () => schedule(libraryId, WATCH_DEBOUNCE_MS))
}

const summary = {
  lastOkAt: null as string | null,
  lastFailedAt: null as string | null,
  lastFailure: null as string | null,
}

/** Of all passes since the program started. */
export function syncPassSummary() {
  return { ...summary }
}

function restartInterval() {
  clearInterval(interval)
  interval = setInterval(syncAll, isFocused ? FOCUSED_INTERVAL_MS : BACKGROUND_INTERVAL_MS)
}

function schedule(libraryId: string, delayMs: number) {
  if (!isRunning || !getLibrary(libraryId)?.location) return
  clearTimeout(pending.get(libraryId))
  const run = () => {
    pending.delete(libraryId)
    void passOf(libraryId)
  }
  pending.set(libraryId, setTimeout(run, delayMs))
}

type Passes = { running: Promise<void>; next: Promise<void> | null }
const passes = new Map<string, Passes>()

/** At most one runs and one waits: that one will see everything that there is by then. */
function passOf(libraryId: string): Promise<void> {
  const current = passes.get(libraryId)
  if (current) {
    current.next ??= current.running.then(() => passOf(libraryId))
    return current.next
  }
  const running = runOne(libraryId).finally(() => passes.delete(libraryId))
  passes.set(libraryId, { running, next: null })
  return running
}

/** Whatever becomes of a pass, the next one follows. */
async function runOne(libraryId: string) {
  const startedAt = performance.now()
  const duration = () => `${Math.round(performance.now() - startedAt)} ms`
  try {
    const status = await syncLibrary(libraryId)
    await finishResync(libraryId)
    await finishSharingName(libraryId)
    summary.lastOkAt = new Date().toISOString()
    const tally = takePassTally(libraryId)
    logPass(libraryId, status, tally, duration())
    // A pass writes only so much at a time.
    const isMore = tally.sent > 0 && waitingCount(getDb(), libraryId) > 0
    if (isMore) schedule(libraryId, LOCAL_DEBOUNCE_MS)
    // An item may have left this library for another one.
    if (tally.applied > 0) {
      for (const other of librariesWithCollisions()) {
        if (other !== libraryId) schedule(other, LOCAL_DEBOUNCE_MS)
      }
    }
    watchLibrary(libraryId)
  } catch (error) {
    takePassTally(libraryId)
    if (error instanceof StoppedError) return
    const kind = errorKind(error)
    summary.lastFailedAt = new Date().toISOString()
    summary.lastFailure = kind
    console.warn(`[sync] pass for a library failed: ${kind}`)
    const label = libraryLogLabel(libraryId)
    logDiagnosticsEvent('warn', 'sync', `Sync pass, ${label}: failed (${kind}) after ${duration()}`)
  }
}

/** What was last said of each library, and when. */
const lastLogged = new Map<string, { standing: string; at: number }>()

function logPass(
  libraryId: string,
  status: SyncStatus | null,
  { sent, applied, conflicts, rejected }: PassTally,
  duration: string,
) {
  const codes = (status?.issues ?? []).map(({ code }) => code).sort()
  const issues = codes.length > 0 ? `, issues: ${codes.join(', ')}` : ''
  const state = status?.state ?? 'gone'
  const standing = `${state}${issues}`
  const last = lastLogged.get(libraryId)
  const isIdle = sent + applied + conflicts + rejected === 0
  const isKnown = last?.standing === standing && Date.now() - last.at < IDLE_LOG_EVERY_MS
  if (isIdle && isKnown) return
  lastLogged.set(libraryId, { standing, at: Date.now() })
  const counts = `sent ${sent}, taken in ${applied}, lost to a newer edit ${conflicts}, not used ${rejected}`
  logDiagnosticsEvent(
    rejected > 0 ? 'warn' : 'info',
    'sync',
    `Sync pass, ${libraryLogLabel(libraryId)}: ${state}, ${counts}${issues} (${duration})`,
  )
}
