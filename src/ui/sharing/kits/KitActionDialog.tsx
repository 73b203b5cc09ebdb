import { type ReactNode, useState } from 'react'
import type { KitInput } from '../../../shared/schemas/kits.ts'
import { Button } from '../../foundation/controls/Button.tsx'
import { DialogButtons, SharingDialog } from '../SharingDialog.tsx'
import { useChange } from '../useChange.ts'
import { KitInputFields } from './KitInputFields.tsx'

interface KitActionDialogProps {
  title: string
  description: string
  /** What happens, and why it takes the kit. */
  children: ReactNode
  action: string
  send: (kit: KitInput) => Promise<unknown>
  onDone: () => void
  follow?: () => Promise<unknown>
  onClose: () => void
}

/** Something about the approving computer that only the recovery kit can do. */
export function KitActionDialog(props: KitActionDialogProps) {
  const { title, description, children, action, send, onDone, follow, onClose } = props
  const [kit, setKit] = useState<KitInput | null>(null)
  const { change, running, problem } = useChange()
  return (
    <SharingDialog
      title={title}
      description={description}
      onClose={onClose}
      closesOutside
      onSubmit={() => kit && change({ send: () => send(kit), keep: onDone, follow })}
      locked={running}
      problem={problem}
    >
      {children}
      <KitInputFields onChange={setKit} disabled={running} />
      <DialogButtons guides={['primary-owner', 'recovery-kit']}>
        <Button variant="outline" disabled={running} onClick={onClose}>
          Cancel
        </Button>
        <Button type="submit" variant={kit ? 'default' : 'outline'} busy={running} disabled={!kit}>
          {action}
        </Button>
      </DialogButtons>
    </SharingDialog>
  )
}
