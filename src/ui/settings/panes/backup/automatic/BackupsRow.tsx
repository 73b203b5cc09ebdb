/*
 * Shows the backup settings and carries out changes to them. The status from useBackupStatus
 * decides the layout: a loading line, an invitation to choose a folder, or the full controls once
 * a folder is set. Replies to changes and manual backups go straight into that status through
 * take, so the row shows the server's answer without another read. The setup and restore dialogs
 * call reload when they finish. Two separate requests track saving settings and making a backup,
 * and they share one error line.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import {
  BACKUP_FREQUENCIES,
  type BackupFrequency,
  type BackupStatus,
  MAX_BACKUP_KEEP,
} from '../../../../../shared/backups.ts'
import { BACKUP_FOLDER_NAME } from '../../../../../shared/folderNames.ts'
import type { BackupSettingsPatch } from '../../../../../shared/schemas/backups.ts'
import { apiClient } from '../../../../foundation/api/apiClient.ts'
import { Button } from '../../../../foundation/controls/Button.tsx'
import { FieldError } from '../../../../foundation/controls/FieldError.tsx'
import { LimitInput } from '../../../../foundation/controls/LimitInput.tsx'
import { Segments } from '../../../../foundation/controls/Segments.tsx'
import { timeLabel } from '../../../../foundation/dates.ts'
import { GuideLink } from '../../../../foundation/guides/GuideLink.tsx'
import { SettingRow } from '../../../../foundation/settings/SettingRow.tsx'
import { useLibraries } from '../../../../foundation/state/useLibraries.tsx'
import { useWindowFocus } from '../../../../foundation/state/windowEvents.ts'
import { useRequest } from '../../../../foundation/useRequest.ts'
import { FolderPicker } from '../../../../sharing/folders/FolderPicker.tsx'
import { BackupRestoreDialog } from './BackupRestoreDialog.tsx'
import { BackupSetupDialog } from './BackupSetupDialog.tsx'

/**
 * Milliseconds between two readings of the status, so a backup that starts by itself shows up here
 * within about 15 seconds.
 */
const REFRESH_MS = 15_000

const FREQUENCY_LABELS: Readonly<Record<BackupFrequency, string>> = {
  changes: 'After changes (at most once an hour)',
  daily: 'Daily',
  off: 'Off',
}

/** Where backups go, how often, and whether the last one worked. */
export function BackupsRow() {
  const { status, take, reload } = useBackupStatus()
  // Kept apart from the backup request, so that saving a frequency doesn't make the backup button
  // busy. The error line shows this problem first, then the backup's, then the status's lastError,
  // which is why each action clears the other one's problem before it starts.
  const saving = useRequest()
  const backup = useRequest()
  // One value for both dialogs, so they can't be open together.
  const [dialog, setDialog] = useState<'setup' | 'restore' | null>(null)
  const { libraries } = useLibraries()

  // Sends just the changed fields and shows the status that comes back. An old backup problem is
  // cleared first, or it would still stand there after this change succeeded.
  function update(patch: BackupSettingsPatch) {
    backup.setProblem('')
    return saving.run(async () => take(await apiClient.backup.update(patch)))
  }
  // Runs the optional step and then the backup as one request, so the button stays busy through
  // both. If the step throws, no backup is started.
  function backUp(before?: () => Promise<unknown>) {
    saving.setProblem('')
    return backup.run(async () => {
      await before?.()
      // The reply to a backup wraps the status, unlike the reply to an update, which is the status
      // itself.
      take((await apiClient.backup.now()).status)
    })
  }
  // Saves the new folder before backing up, so that the backup is made with the new setting and
  // the new place doesn't stay empty until the next automatic one. The picker is disabled while
  // this runs.
  const moveTo = (folder: string) =>
    backUp(async () => take(await apiClient.backup.update({ folder, createFolder: true })))

  // Built once because it stands in both layouts: restoring is possible even before a backup
  // folder is chosen.
  const restore = (
    <Button variant="outline" size="sm" onClick={() => setDialog('restore')}>
      Restore from backup…
    </Button>
  )
  return (
    <SettingRow id="backup" control={<GuideLink slug="backups">What’s this?</GuideLink>}>
      {libraries.some(({ role }) => role !== 'owner') && (
        <p className="text-text-3">Team libraries are saved only by their owners.</p>
      )}
      {!status && <p className="mt-2 text-text-3">Loading…</p>}
      {status && !status.folder && (
        <div className="mt-2.5">
          <h4 className="mb-1.5 text-caption font-strong">Back up to:</h4>
          <Button size="sm" onClick={() => setDialog('setup')}>
            Choose folder…
          </Button>
          <p className="my-2 max-w-120 text-caption text-text-3">
            Choose a folder to turn backups on. Brindlewick keeps them in a folder called “
            {BACKUP_FOLDER_NAME}” in the place you pick, and backs up once a day.
          </p>
          {restore}
        </div>
      )}
      {status?.folder && (
        <div className="mt-2.5 flex flex-col gap-3.5">
          <div>
            <h4 className="mb-1.5 text-caption font-strong">Back up to:</h4>
            <FolderPicker
              value={status.folder}
              onChange={moveTo}
              title="Choose where to keep backups"
              makes={BACKUP_FOLDER_NAME}
              disabled={backup.running}
            />
          </div>
          <div>
            <h4 className="mb-1.5 text-caption font-strong">Automatically:</h4>
            <Segments
              label="Automatically"
              segments={BACKUP_FREQUENCIES.map((value) => ({
                value,
                label: FREQUENCY_LABELS[value],
              }))}
              value={status.frequency}
              onChange={(frequency) => update({ frequency })}
            />
          </div>
          <div className="flex items-center gap-2">
            <label htmlFor="backup-keep">Keep the last</label>
            <LimitInput
              id="backup-keep"
              value={status.keep}
              min={1}
              max={MAX_BACKUP_KEEP}
              // A number on the way to the wanted one would delete backups.
              commitOnDone
              onCommit={(keep) => update({ keep })}
            />
            backups
          </div>
          <div className="flex flex-wrap items-center gap-x-3 gap-y-2">
            <Button
              variant="outline"
              size="sm"
              busy={backup.running || status.running}
              onClick={() => backUp()}
            >
              Back up now
            </Button>
            <p className="flex-1 text-small text-text-3">{lastBackup(status)}</p>
            {restore}
          </div>
        </div>
      )}
      <FieldError className="mt-2 text-small">
        {saving.problem || backup.problem || status?.lastError}
      </FieldError>
      {dialog === 'setup' && status && (
        <BackupSetupDialog onClose={() => setDialog(null)} onDone={reload} />
      )}
      {dialog === 'restore' && (
        <BackupRestoreDialog
          initialFolder={status?.folder ?? null}
          onClose={() => setDialog(null)}
          onRestored={reload}
        />
      )}
    </SettingRow>
  )
}

/**
 * Tells when the last backup was made and, if something was left out, how much. With missing at 0
 * the sentence ends after the time; with 1 it adds "1 damaged text or file is missing from it.";
 * with 3 it adds "3 damaged texts or files are missing from it."
 */
function lastBackup({ lastBackupAt, missing }: BackupStatus): string {
  if (!lastBackupAt) return 'No backup yet.'
  const texts =
    missing === 1 ? '1 damaged text or file is' : `${missing} damaged texts or files are`
  return `Last backup: ${timeLabel(lastBackupAt)}${missing > 0 ? `. ${texts} missing from it.` : ''}`
}

/** Read again and again, since backups are made by themselves. */
function useBackupStatus() {
  // Null until a first reading succeeds, which the row shows as loading. Later failures keep the
  // last known status.
  const [status, setStatus] = useState<BackupStatus | null>(null)
  // One that fails leaves what is shown.
  const reload = () => apiClient.backup.status().then(setStatus, () => {})
  // Lets the effect below call the current reload without naming it as a dependency; reload is a
  // new function on each render and would otherwise restart the timer each time.
  const readAgain = useEffectEvent(reload)
  useEffect(() => {
    void readAgain()
    const timer = setInterval(() => readAgain(), REFRESH_MS)
    // Without this the timer would go on asking after the row is gone.
    return () => clearInterval(timer)
  }, [])
  // Timers may be slowed in a window that isn't in front, so coming back to it reads the status at
  // once.
  useWindowFocus(reload)
  return { status, take: setStatus, reload }
}
