import { CircleCheck } from 'lucide-react'
import { useState } from 'react'
import { BACKUP_FOLDER_NAME } from '../../../../../shared/folderNames.ts'
import type { RecoveryKit } from '../../../../../shared/schemas/kits.ts'
import { apiClient } from '../../../../foundation/api/apiClient.ts'
import { ApiError } from '../../../../foundation/api/request.ts'
import { Button } from '../../../../foundation/controls/Button.tsx'
import { Message } from '../../../../foundation/controls/Message.tsx'
import { Spinner } from '../../../../foundation/controls/Spinner.tsx'
import { useLibraries } from '../../../../foundation/state/useLibraries.tsx'
import { useRequest } from '../../../../foundation/useRequest.ts'
import { FolderPicker } from '../../../../sharing/folders/FolderPicker.tsx'
import { hasSavedKit } from '../../../../sharing/kits/hasSavedKit.ts'
import { RecoveryKitDialog } from '../../../../sharing/kits/RecoveryKitDialog.tsx'
import { RecoveryKitStep } from '../../../../sharing/kits/RecoveryKitStep.tsx'
import { DialogButtons, SharingDialog } from '../../../../sharing/SharingDialog.tsx'
import { useChange } from '../../../../sharing/useChange.ts'

interface BackupSetupDialogProps {
  onClose: () => void
  /** The first backup has been tried. */
  onDone: () => void
}

/** Turns backups on: a folder, a recovery kit where there is none yet, and the first backup. */
export function BackupSetupDialog({ onClose, onDone }: BackupSetupDialogProps) {
  const { identity, refresh } = useLibraries()
  // Turning them on may make one; the text stays as it is meanwhile.
  const [hadKit] = useState(hasSavedKit(identity))
  const [folder, setFolder] = useState<string | null>(null)
  /** "ask": App Lock has its password typed before it hands one over. */
  const [kit, setKit] = useState<RecoveryKit | 'ask' | null>(null)
  const [isOn, setOn] = useState(false)
  const first = useRequest()
  const { change, running, problem } = useChange(folder)

  async function backUp() {
    setKit(null)
    setOn(true)
    await first.run(async () => {
      const { status } = await backUpOnceFree()
      first.setProblem(status.lastError ?? '')
    })
    onDone()
  }
  function turnOn(folder: string) {
    void change({
      send: () => apiClient.backup.update({ folder, createFolder: true }),
      async keep() {
        const made = await apiClient.identity.takePendingKit()
        if (made || !hadKit) setKit(made ?? 'ask')
        else void backUp()
      },
      follow: refresh,
    })
  }

  if (kit === 'ask') return <RecoveryKitDialog mode="copy" onClose={backUp} />
  if (kit) {
    return (
      <SharingDialog title="Save your recovery kit" onClose={onClose}>
        <RecoveryKitStep kit={kit} reason="backups" onDone={backUp} />
      </SharingDialog>
    )
  }
  if (isOn) {
    return (
      <SharingDialog title="Turn on automatic backups" onClose={onClose}>
        <FirstBackup isRunning={first.running} problem={first.problem} />
        <DialogButtons>
          <Button autoFocus onClick={onClose}>
            Close
          </Button>
        </DialogButtons>
      </SharingDialog>
    )
  }
  return (
    <SharingDialog
      title="Turn on automatic backups"
      description="Brindlewick saves a copy of your libraries in a folder of its own, in the place you choose, for example OneDrive or Dropbox. Only you can open it."
      onClose={onClose}
      problem={problem}
    >
      <Message kind="warning">
        Your personal library can’t be recovered if you lose every computer and your recovery kit.{' '}
        {hadKit ? 'Keep your kit somewhere safe.' : 'You’ll save the kit next.'}
      </Message>
      <FolderPicker
        value={folder}
        onChange={setFolder}
        title="Choose where to keep backups"
        makes={BACKUP_FOLDER_NAME}
        disabled={running}
      />
      <DialogButtons guides={['backups']}>
        <Button
          key={folder}
          autoFocus={folder !== null}
          variant={folder ? 'default' : 'outline'}
          busy={running}
          disabled={!folder}
          onClick={() => folder && turnOn(folder)}
        >
          Turn on backups
        </Button>
      </DialogButtons>
    </SharingDialog>
  )
}

const ASK_AGAIN_MS = 500

/** One that was due anyway may have begun while the kit was saved. */
async function backUpOnceFree() {
  for (;;) {
    try {
      return await apiClient.backup.now()
    } catch (error) {
      if (!(error instanceof ApiError && error.code === 'BACKUP_RUNNING')) throw error
    }
    await new Promise((resolve) => setTimeout(resolve, ASK_AGAIN_MS))
  }
}

function FirstBackup({ isRunning, problem }: { isRunning: boolean; problem: string }) {
  if (isRunning) {
    return (
      <p role="status" className="flex gap-2">
        <Spinner className="mt-0.5" />
        Backups are on. Saving the first one…
      </p>
    )
  }
  if (problem) {
    return (
      <Message kind="problem">
        Backups are on, but the first one didn’t work. {problem.replace(/\.?$/, '.')}
      </Message>
    )
  }
  return (
    <p role="status" className="flex gap-2">
      <CircleCheck aria-hidden className="mt-0.5 text-accent" />
      Backups are on. Your first backup is saved.
    </p>
  )
}
