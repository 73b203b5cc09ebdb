import { useState } from 'react'
import type { KitInput, RecoveryKit } from '../../../shared/schemas/kits.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { Button } from '../../foundation/controls/Button.tsx'
import { Input } from '../../foundation/controls/Input.tsx'
import { Label } from '../../foundation/controls/Label.tsx'
import { useLibraries } from '../../foundation/state/useLibraries.tsx'
import { useSettings } from '../../foundation/state/useSettings.tsx'
import { DialogButtons, SharingDialog } from '../SharingDialog.tsx'
import { useChange } from '../useChange.ts'
import { KitInputFields } from './KitInputFields.tsx'
import { RecoveryKitStep } from './RecoveryKitStep.tsx'

const TEXTS = {
  confirm: {
    title: 'Confirm you saved your recovery kit',
    intro:
      'Choose the recovery kit file you saved and type its code. Brindlewick opens it to check you have the right kit. Nothing is saved or changed.',
    action: 'Check my kit',
  },
  copy: {
    title: 'Make another recovery kit',
    intro:
      'A copy of your kit with its own code, for example if you’ve misplaced the file. Your other kits keep working, and nothing else changes.',
    action: 'Make a copy',
  },
  stolen: {
    title: 'My recovery kit was stolen',
    intro:
      'This makes a new recovery kit and shuts the old one out of your own libraries on this computer straight away. It still opens your team libraries until their primary owners approve the change, and the backups that were made until now.',
    action: 'Replace my kit',
  },
  replace: {
    title: 'Replace your keys',
    intro:
      'A computer that was removed from one of your libraries still holds your keys. Replacing them locks it out for good: this makes new keys and a new recovery kit to save, and your old kit then opens only backups from before. Your other computers get the new keys, and the primary owners of your team libraries approve the change with one click.',
    action: 'Replace my keys',
  },
}

interface RecoveryKitDialogProps {
  mode: keyof typeof TEXTS
  /** One that was just made. */
  made?: RecoveryKit | undefined
  onClose: () => void
}

/** Checks a kit that is there, or makes another: with the same keys, or with new ones. */
export function RecoveryKitDialog({ mode, made, onClose }: RecoveryKitDialogProps) {
  const { refresh } = useLibraries()
  const { appLockEnabled } = useSettings().settings
  const [isChecking, setChecking] = useState(mode === 'confirm')
  const [password, setPassword] = useState('')
  const [saved, setSaved] = useState<KitInput | null>(null)
  const [kit, setKit] = useState(made ?? null)
  const [mistake, setMistake] = useState('')
  const { change, running, problem } = useChange()

  const newIdentity = mode === 'stolen' || mode === 'replace'
  const { title, intro, action } = TEXTS[mode === 'confirm' && !isChecking ? 'copy' : mode]
  const asksPassword = !isChecking && appLockEnabled
  const look = mode === 'stolen' ? 'destructive' : 'default'

  function act() {
    if (running || (asksPassword && !password)) return
    setMistake('')
    if (!isChecking) {
      return change({
        send: () =>
          apiClient.identity.newKit({
            ...(appLockEnabled && { appLockPassword: password }),
            ...(newIdentity && { newIdentity }),
          }),
        keep: setKit,
        follow: refresh,
      })
    }
    if (!saved) return setMistake('Choose your kit file and type its code.')
    return change({
      send: () => apiClient.identity.checkKit(saved),
      keep: onClose,
      follow: refresh,
    })
  }

  if (kit) {
    return (
      <SharingDialog title="Save your recovery kit" onClose={onClose}>
        <RecoveryKitStep
          kit={kit}
          // Keys that a removed computer still has are replaced along with it.
          reason={newIdentity || kit.newKitFor ? 'new-identity' : 'copy'}
          onDone={onClose}
        />
      </SharingDialog>
    )
  }
  return (
    <SharingDialog
      title={title}
      description={intro}
      onClose={onClose}
      onSubmit={act}
      problem={mistake || problem}
    >
      {isChecking && (
        <>
          <KitInputFields onChange={setSaved} disabled={running} />
          <Button
            variant="ghost"
            size="sm"
            className="-my-2 -ml-3 self-start text-accent"
            onClick={() => {
              setMistake('')
              setChecking(false)
            }}
          >
            Lost it? Make a new kit
          </Button>
        </>
      )}
      {asksPassword && (
        <div className="flex flex-col gap-1.5">
          <Label htmlFor="kit-app-lock">App Lock password</Label>
          <Input
            id="kit-app-lock"
            type="password"
            autoFocus
            autoComplete="current-password"
            value={password}
            onChange={(event) => setPassword(event.target.value)}
          />
        </div>
      )}
      <DialogButtons guides={[newIdentity ? 'lost-device' : 'recovery-kit']}>
        <Button variant="outline" disabled={running} onClick={onClose}>
          Cancel
        </Button>
        <Button
          type="submit"
          variant={isChecking && !saved ? 'outline' : look}
          busy={running}
          disabled={asksPassword && !password}
        >
          {action}
        </Button>
      </DialogButtons>
    </SharingDialog>
  )
}
