import type { ReactNode } from 'react'
import type { LibraryRole } from '../../../shared/items.ts'
import { Button } from '../../foundation/controls/Button.tsx'
import { Input } from '../../foundation/controls/Input.tsx'
import { Label } from '../../foundation/controls/Label.tsx'
import { OptionSelect } from '../../foundation/controls/OptionSelect.tsx'
import { DialogButtons, DialogStep } from '../SharingDialog.tsx'

const ROLES: readonly { value: LibraryRole; label: string }[] = [
  { value: 'editor', label: 'Editor: uses and changes what’s in it' },
  { value: 'reader', label: 'Reader: uses what’s in it' },
  { value: 'owner', label: 'Owner: also exports, backs up and restores deleted items' },
]

interface AddMemberProps {
  library: string
  code: ReactNode
  running: boolean
  name: string
  role: LibraryRole
  onName: (name: string) => void
  onRole: (role: LibraryRole) => void
  back: ReactNode
  onAdd: (name: string) => void
}

/** Lets somebody new into a library, under the name that the team knows. */
export function AddMember(props: AddMemberProps) {
  const { library, name, role, onName, onRole, code, back, running, onAdd } = props
  return (
    <>
      <DialogStep title="Add a new member" description={library} />
      <p className="font-medium">Call them and check this code matches the one on their screen:</p>
      {code}
      <div className="flex flex-col gap-1.5">
        <Label htmlFor="new-member-name">Their name</Label>
        <Input
          id="new-member-name"
          autoFocus
          autoComplete="off"
          maxLength={200}
          placeholder="Their name, as your team knows them"
          value={name}
          onChange={(event) => onName(event.target.value)}
          // The name that came with the request gives way to the one that is typed.
          onFocus={(event) => event.currentTarget.select()}
        />
      </div>
      <div className="flex flex-col gap-1.5">
        <Label htmlFor="new-member-role">Role</Label>
        <OptionSelect id="new-member-role" value={role} options={ROLES} onChange={onRole} />
      </div>
      <DialogButtons guides={['approve-device']}>
        {back}
        <Button busy={running} disabled={!name.trim()} onClick={() => onAdd(name.trim())}>
          Add as a new member
        </Button>
      </DialogButtons>
    </>
  )
}
