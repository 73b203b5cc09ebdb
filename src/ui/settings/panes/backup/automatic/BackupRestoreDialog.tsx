import { Check, CircleCheck } from 'lucide-react'
import { type ComponentProps, useEffect, useRef, useState } from 'react'
import type {
  BackupContentsInfo,
  BackupFileInfo,
  RestoredLibrary,
} from '../../../../../shared/backups.ts'
import type { KitInput } from '../../../../../shared/schemas/kits.ts'
import { counted } from '../../../../../shared/text/counted.ts'
import { WhatElseGoes } from '../../../../bundles/WhatElseGoes.tsx'
import { apiClient } from '../../../../foundation/api/apiClient.ts'
import { ApiError } from '../../../../foundation/api/request.ts'
import { Button } from '../../../../foundation/controls/Button.tsx'
import { cn } from '../../../../foundation/controls/cn.ts'
import { Message } from '../../../../foundation/controls/Message.tsx'
import { Spinner } from '../../../../foundation/controls/Spinner.tsx'
import { timeLabel } from '../../../../foundation/dates.ts'
import { GuideLink } from '../../../../foundation/guides/GuideLink.tsx'
import { useSettings } from '../../../../foundation/state/useSettings.tsx'
import { tellLibraryReplaced } from '../../../../foundation/state/windowEvents.ts'
import { useAnswer } from '../../../../foundation/useAnswer.ts'
import { useRequest } from '../../../../foundation/useRequest.ts'
import { FolderPicker } from '../../../../sharing/folders/FolderPicker.tsx'
import { KitInputFields } from '../../../../sharing/kits/KitInputFields.tsx'
import { DialogButtons, SharingDialog } from '../../../../sharing/SharingDialog.tsx'
import { useCatchUp } from '../../../../sharing/useCatchUp.ts'
import { type BackupDay, groupBackups, sizeLabel } from './groupBackups.ts'

interface BackupRestoreDialogProps {
  initialFolder: string | null
  onClose: () => void
  onRestored: () => void
}

type BackedUpLibrary = BackupContentsInfo['libraries'][number]

/** From a folder to a backup, from there to one of its libraries. */
export function BackupRestoreDialog(props: BackupRestoreDialogProps) {
  const { initialFolder, onClose, onRestored } = props
  const { reloadSettings } = useSettings()
  const catchUp = useCatchUp()
  const [folder, setFolder] = useState(initialFolder)
  const [file, setFile] = useState<BackupFileInfo | null>(null)
  const [needsKit, setNeedsKit] = useState(false)
  const [kit, setKit] = useState<KitInput | null>(null)
  const [opened, setOpened] = useState<BackupContentsInfo | null>(null)
  const [restored, setRestored] = useState<RestoredLibrary | null>(null)
  const { run, running: isBusy, problem, setProblem } = useRequest()
  const files = useAnswer(async () => (folder ? apiClient.backup.files(folder) : []), [folder])

  const act = (send: () => Promise<void>) =>
    run(() =>
      send().catch((error) => {
        if (error instanceof ApiError && error.code === 'KIT_NEEDED') {
          setNeedsKit(true)
          setOpened(null)
        }
        throw error
      }),
    )
  function choose(next: BackupFileInfo | null) {
    setFile(next)
    setNeedsKit(next?.needsKit ?? false)
    setKit(null)
    setProblem('')
  }

  const source = file &&
    folder && { folder, fileName: file.fileName, ...(needsKit && kit && { kit }) }
  const open = () => source && act(async () => setOpened(await apiClient.backup.contents(source)))
  const restore = ({ libraryId }: BackedUpLibrary) =>
    source &&
    act(async () => {
      const restored = await apiClient.backup.restore({ ...source, libraryId })
      setRestored(restored)
      onRestored()
      if (restored.kind === 'personal') tellLibraryReplaced()
      // Whatever can't be read now is read by the next poll.
      Promise.all([reloadSettings(), catchUp()]).catch(() => {})
    })

  const frame = { title: 'Restore from backup', onClose, locked: isBusy, closesOutside: false }
  if (restored) {
    return (
      <SharingDialog {...frame} description="Your restore is finished.">
        <p role="status" className="flex gap-2">
          <CircleCheck aria-hidden className="mt-0.5 text-accent" />
          {restoredText(restored)}
        </p>
        <DialogButtons>
          <Button key="close" autoFocus onClick={onClose}>
            Close
          </Button>
        </DialogButtons>
      </SharingDialog>
    )
  }
  if (opened) {
    return (
      <SharingDialog
        {...frame}
        problem={problem}
        description={`Backup from ${timeLabel(opened.createdAt)}, made on ${opened.deviceName}.`}
      >
        {opened.libraries.length === 0 ? (
          <p>This backup doesn’t hold any libraries.</p>
        ) : (
          <ul className="divide-y rounded-card border">
            {opened.libraries.map((library) => (
              <LibraryEntry
                key={library.libraryId}
                library={library}
                isBusy={isBusy}
                onRestore={() => restore(library)}
              />
            ))}
          </ul>
        )}
        <DialogButtons>
          <Button variant="outline" disabled={isBusy} onClick={() => setOpened(null)}>
            Back
          </Button>
        </DialogButtons>
      </SharingDialog>
    )
  }

  const canOpen = file !== null && (!needsKit || kit !== null)
  return (
    <SharingDialog
      {...frame}
      onSubmit={open}
      problem={problem || files.problem}
      description="Choose the backup to restore from. Times are in your time zone."
    >
      <div className="flex flex-col gap-1.5">
        <h3 className="text-caption font-strong">Backup folder</h3>
        <FolderPicker
          value={folder}
          onChange={(next) => {
            choose(null)
            setFolder(next)
          }}
          title="Choose the folder your backups are in"
          disabled={isBusy}
        />
      </div>
      {folder && files.loading && (
        <p role="status" className="flex gap-2 text-text-3">
          <Spinner className="mt-0.5" />
          Looking for backups…
        </p>
      )}
      {folder && files.answer?.length === 0 && <p>There are no backups in that folder.</p>}
      {groupBackups(files.answer ?? [], new Date()).map((day) => (
        <DayFiles
          key={day.label}
          day={day}
          chosen={file}
          onChoose={(next) => next !== file && choose(next)}
        />
      ))}
      {needsKit && file && (
        <KitForBackup key={file.fileName} brought={kit} onChange={setKit} disabled={isBusy} />
      )}
      <DialogButtons>
        <Button
          type="submit"
          variant={canOpen ? 'default' : 'outline'}
          busy={isBusy}
          disabled={!canOpen}
        >
          Open backup
        </Button>
      </DialogButtons>
    </SharingDialog>
  )
}

interface DayFilesProps {
  day: BackupDay
  chosen: BackupFileInfo | null
  onChoose: (file: BackupFileInfo) => void
}

function DayFiles({ day, chosen, onChoose }: DayFilesProps) {
  return (
    <section aria-label={day.label} className="flex flex-col gap-2">
      <h3 className="-mb-0.5 text-small text-text-3">{day.label}</h3>
      {day.devices.map(({ deviceName, files }) => (
        <div key={deviceName} className="overflow-hidden rounded-card border">
          <h4 className="bg-press px-3 py-1.5 text-small text-text-2">{deviceName}</h4>
          {files.map((file) => {
            const isChosen = file === chosen
            return (
              <button
                key={file.fileName}
                type="button"
                aria-pressed={isChosen}
                onClick={() => onChoose(file)}
                className={cn(
                  'flex w-full cursor-pointer items-center gap-2 border-t px-3 py-2 -outline-offset-2 hover:bg-hover',
                  isChosen && 'bg-tint hover:bg-tint',
                )}
              >
                <Check aria-hidden className={cn('text-accent', !isChosen && 'invisible')} />
                <span className="flex-1 text-left">
                  {new Date(file.createdAt).toLocaleTimeString(undefined, { timeStyle: 'short' })}
                </span>
                <span className="text-small text-text-3">
                  {file.needsKit && 'Needs your recovery kit · '}
                  {sizeLabel(file.sizeBytes)}
                </span>
              </button>
            )
          })}
        </div>
      ))}
    </section>
  )
}

function KitForBackup(props: ComponentProps<typeof KitInputFields>) {
  const element = useRef<HTMLDivElement>(null)
  useEffect(() => {
    element.current?.scrollIntoView({ block: 'nearest' })
  }, [])
  return (
    <div ref={element} className="flex scroll-mb-24 flex-col gap-3">
      <p>
        This computer doesn’t hold the keys for this backup, so it needs your recovery kit and its
        code to open it.
      </p>
      <KitInputFields {...props} />
      <GuideLink slug="recovery-kit" />
    </div>
  )
}

interface LibraryEntryProps {
  library: BackedUpLibrary
  isBusy: boolean
  onRestore: () => void
}

function LibraryEntry({ library, isBusy, onRestore }: LibraryEntryProps) {
  const { kind, name, counts } = library
  const [isAsked, setAsked] = useState(false)
  const isPersonal = kind === 'personal'
  return (
    <li className="p-3">
      <div className="flex items-center gap-3">
        <div className="min-w-0 flex-1">
          <p className="font-medium">{name}</p>
          <p className="text-caption text-text-3">
            {counted(counts.blocks, 'block')}, {counted(counts.prompts, 'prompt')}
          </p>
        </div>
        {!isAsked && (
          <Button
            variant="outline"
            size="sm"
            disabled={isBusy}
            onClick={() => (isPersonal ? setAsked(true) : onRestore())}
          >
            {isPersonal ? 'Restore personal library…' : 'Restore as a new library'}
          </Button>
        )}
      </div>
      {!isPersonal && (
        <p className="mt-1 text-caption text-text-3">
          It comes back as a new team library called “{name} (restored)”. The library you have now
          isn’t changed.
        </p>
      )}
      {isAsked && (
        <Message
          kind="problem"
          className="mt-2.5"
          action={
            <>
              <Button
                autoFocus
                variant="outline"
                size="sm"
                disabled={isBusy}
                onClick={() => setAsked(false)}
              >
                Cancel
              </Button>
              <Button variant="destructive" size="sm" busy={isBusy} onClick={onRestore}>
                Replace my personal library
              </Button>
            </>
          }
        >
          This replaces everything in your personal library with this backup. Anything you’ve added
          since then is lost. It can’t be undone. <WhatElseGoes />
        </Message>
      )}
    </li>
  )
}

function restoredText({ kind, name, counts }: RestoredLibrary): string {
  const items = `${counted(counts.blocks, 'block')} and ${counted(counts.prompts, 'prompt')}`
  return kind === 'personal'
    ? `Your personal library is back: ${items}.`
    : `${name} is back as a new team library: ${items}. The original wasn’t touched.`
}
