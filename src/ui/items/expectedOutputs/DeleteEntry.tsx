/*
 * Deletes an entry, either at once or after a question that takes the place of the button. Both
 * ways run the same removal through one request, whose running state and problem the question
 * shows. The question's state also decides where the focus goes when the button is back.
 */
import { Trash2 } from 'lucide-react'
import { useEffect, useState } from 'react'
import { Button } from '../../foundation/controls/Button.tsx'
import { FieldError } from '../../foundation/controls/FieldError.tsx'
import { keepFocusInScreen } from '../../foundation/controls/keepFocus.ts'
import { useRequest } from '../../foundation/useRequest.ts'

interface DeleteEntryProps {
  asks: boolean
  /** What goes with it. */
  hasFile: boolean
  onDelete: () => Promise<void>
}

/** A button that turns into the question whether it is meant. */
export function DeleteEntry({ asks, hasFile, onDelete }: DeleteEntryProps) {
  const [question, setQuestion] = useState<'unasked' | 'open' | 'closed'>('unasked')
  const { run, running, problem } = useRequest()
  // Handed back as the cleanup, so it runs when this leaves the page, not when it appears.
  useEffect(() => keepFocusInScreen, [])

  async function remove() {
    await onDelete()
    // Reached only once the deletion has succeeded; after a failure an open question stays, with
    // the problem below it.
    setQuestion('closed')
  }
  if (question !== 'open') {
    return (
      <Button
        // Gets the focus back from the question.
        autoFocus={question === 'closed'}
        variant="ghost"
        size="row"
        onClick={() => (asks ? setQuestion('open') : run(remove))}
        className="self-start text-danger not-aria-disabled:hover:text-danger"
      >
        <Trash2 aria-hidden />
        Delete
      </Button>
    )
  }
  return (
    <div className="flex flex-wrap items-center gap-2">
      Delete this entry{hasFile && ' and its attached file'}? This can't be undone.
      <Button autoFocus variant="outline" size="row" onClick={() => setQuestion('closed')}>
        Cancel
      </Button>
      <Button variant="destructive" size="row" busy={running} onClick={() => run(remove)}>
        Delete
      </Button>
      <FieldError className="basis-full">{problem}</FieldError>
    </div>
  )
}
