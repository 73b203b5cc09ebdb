import { type FormEvent, useState } from 'react'
import { Button } from '../../foundation/controls/Button.tsx'
import {
  Dialog,
  DialogContent,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../../foundation/controls/Dialog.tsx'
import { FieldError } from '../../foundation/controls/FieldError.tsx'
import { Input } from '../../foundation/controls/Input.tsx'
import { Label } from '../../foundation/controls/Label.tsx'
import { useRequest } from '../../foundation/useRequest.ts'
import { useStayWhileRunning } from './useStayWhileRunning.ts'

interface FolderFormDialogProps extends FolderFormFieldsProps {
  open: boolean
}

/** Names a new folder, or gives one another name. */
export function FolderFormDialog({ open, ...fields }: FolderFormDialogProps) {
  const { work, close } = useStayWhileRunning(fields.onSubmit, fields.onClose)
  return (
    <Dialog open={open} onOpenChange={close}>
      <DialogContent aria-describedby={undefined} className="max-w-110">
        <FolderFormFields {...fields} onSubmit={work} />
      </DialogContent>
    </Dialog>
  )
}

interface FolderFormFieldsProps {
  /** Null for a new folder. */
  presentName: string | null
  onSubmit: (name: string) => Promise<void>
  onClose: () => void
}

function FolderFormFields({ presentName, onSubmit, onClose }: FolderFormFieldsProps) {
  const [name, setName] = useState(presentName ?? '')
  const { run, running, problem } = useRequest()
  const isNew = presentName === null
  const trimmedName = name.trim()

  function submit(event: FormEvent) {
    event.preventDefault()
    if (trimmedName === '' || running) return
    run(async () => {
      await onSubmit(trimmedName)
      onClose()
    })
  }
  return (
    <form onSubmit={submit} className="flex flex-col gap-5">
      <DialogHeader>
        <DialogTitle>{isNew ? 'New folder' : 'Rename folder'}</DialogTitle>
      </DialogHeader>
      <div className="flex flex-col gap-1.5">
        <Label htmlFor="folder-name">Name</Label>
        <Input
          id="folder-name"
          placeholder="Folder name"
          value={name}
          onChange={(event) => setName(event.target.value)}
          onFocus={(event) => event.target.select()}
        />
        <FieldError>{problem}</FieldError>
      </div>
      <DialogFooter>
        <Button type="submit" disabled={trimmedName === ''} busy={running}>
          {isNew ? 'Create' : 'Rename'}
        </Button>
      </DialogFooter>
    </form>
  )
}
