import { errorKind } from '../log/log.ts'
import { onCommit } from '../storage/transactions.ts'
import { addWriteListener } from '../storage/writeRules.ts'
import { readPersonPublic } from '../sync/store/personKeys.ts'
import { BackupError } from './backupError.ts'
import { type BackupConfig, readBackupConfig, writeBackupConfig } from './config.ts'
import { runBackup } from './run.ts'
import { hasBackupChanges, isBackupRunning, isRestoreRunning, noteBackupChange } from './work.ts'

const MINUTE_MS = 60_000
const CHECK_INTERVAL_MS = MINUTE_MS
const CATCH_UP_MS = 10_000
const CHANGE_DEBOUNCE_MS = 3000
const RETRY_AFTER_FAILURE_MS = 5 * MINUTE_MS
const LEAST_INTERVAL_MS = { changes: 60 * MINUTE_MS, daily: 24 * 60 * MINUTE_MS }

type Running = { stop: () => void }
let running: Running | null = null

export function startBackupScheduler() {
  if (running) return
  let debounce: NodeJS.Timeout | undefined
  const checkSoon = () => {
    try {
      noteBackupChange()
    } catch {} // The next change is noted again.
    clearTimeout(debounce)
    debounce = setTimeout(runDueBackup, CHANGE_DEBOUNCE_MS).unref()
  }
  const removeListener = addWriteListener(() => onCommit(() => running && checkSoon()))
  const interval = setInterval(runDueBackup, CHECK_INTERVAL_MS).unref()
  const catchUp = setTimeout(runDueBackup, CATCH_UP_MS).unref()
  running = {
    stop() {
      removeListener()
      clearInterval(interval)
      clearTimeout(catchUp)
      clearTimeout(debounce)
    },
  }
}

export function stopBackupScheduler() {
  running?.stop()
  running = null
}

/** Never fails. */
export async function runDueBackup() {
  try {
    if (isBackupRunning() || isRestoreRunning()) return
    const config = readBackupConfig()
    // The kit for new keys opens none from before: they count as none.
    const isOpened = config.personId === readPersonPublic()?.personId
    const since = isOpened ? config : { ...config, lastBackupAt: null }
    if (!backupIsDue(since, !isOpened || hasBackupChanges(), new Date())) return
    await runBackup()
  } catch (error) {
    console.warn(`[backup] not started: ${errorKind(error)}`)
    if (!(error instanceof BackupError)) return
    writeBackupConfig({ lastError: error.message, lastAttemptAt: new Date().toISOString() })
  }
}

export function backupIsDue(config: BackupConfig, changesWait: boolean, now: Date): boolean {
  const { folder, frequency, lastError, lastAttemptAt, lastBackupAt } = config
  if (!folder || frequency === 'off') return false
  if (lastError && age(lastAttemptAt, now) < RETRY_AFTER_FAILURE_MS) return false
  if (frequency === 'changes' && !changesWait) return false
  return age(lastBackupAt, now) >= LEAST_INTERVAL_MS[frequency]
}

/** A time that lies ahead was noted by a clock that was wrong: it counts as none. */
function age(time: string | null, now: Date): number {
  const past = time === null ? Number.NaN : now.getTime() - Date.parse(time)
  return past >= 0 ? past : Number.POSITIVE_INFINITY
}
