import { type FormEvent, useState } from 'react'
import type { Folder } from '../../../shared/items.ts'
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
import type { Place } from '../../foundation/state/appFilters.ts'
import { useLibraries } from '../../foundation/state/useLibraries.tsx'
import { useRequest } from '../../foundation/useRequest.ts'
import { LocationField } from './LocationField.tsx'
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
  /** The folder that gets another name, or where a new one goes. */
  folder: Folder | Place
  onSubmit: (name: string, place: Place) => Promise<void>
  onClose: () => void
}

function FolderFormFields({ folder, onSubmit, onClose }: FolderFormFieldsProps) {
  const isNew = !('name' in folder)
  const [name, setName] = useState(isNew ? '' : folder.name)
  const [place, setPlace] = useState<Place>(
    isNew ? folder : { ...folder, folderId: folder.parentId },
  )
  const { libraries } = useLibraries()
  const { run, running, problem } = useRequest()
  const trimmedName = name.trim()

  function submit(event: FormEvent) {
    event.preventDefault()
    if (trimmedName === '' || running) return
    run(async () => {
      await onSubmit(trimmedName, place)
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
      {isNew && libraries.length > 1 && <LocationField place={place} onChange={setPlace} />}
      <DialogFooter>
        <Button type="submit" saves disabled={trimmedName === ''} busy={running}>
          {isNew ? 'Create' : 'Rename'}
        </Button>
      </DialogFooter>
    </form>
  )
}
