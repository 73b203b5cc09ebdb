import { Trash2 } from 'lucide-react'
import { useState } from 'react'
import { Button } from '../../foundation/controls/Button.tsx'
import { FieldError } from '../../foundation/controls/FieldError.tsx'
import { useRequest } from '../../foundation/useRequest.ts'

interface DeleteEntryProps {
  asks: boolean
  onDelete: () => Promise<void>
}

/** A button that turns into the question whether it is meant. */
export function DeleteEntry({ asks, onDelete }: DeleteEntryProps) {
  const [isAsking, setIsAsking] = useState(false)
  const { run, running, problem } = useRequest()

  async function remove() {
    await onDelete()
    setIsAsking(false)
  }
  if (!isAsking) {
    return (
      <Button
        variant="ghost"
        size="row"
        onClick={() => (asks ? setIsAsking(true) : run(remove))}
        className="self-start text-danger not-disabled:hover:text-danger"
      >
        <Trash2 aria-hidden />
        Delete
      </Button>
    )
  }
  return (
    <div className="flex flex-wrap items-center gap-2">
      Delete this entry?
      <Button autoFocus variant="outline" size="row" onClick={() => setIsAsking(false)}>
        Cancel
      </Button>
      <Button variant="destructive" size="row" busy={running} onClick={() => run(remove)}>
        Delete
      </Button>
      <FieldError className="basis-full">{problem}</FieldError>
    </div>
  )
}
