import { Trash2 } from 'lucide-react'
import { type FormEvent, useState } from 'react'
import type { EntityType, Note } from '../../shared/items.ts'
import type { NoteInput } from '../../shared/schemas/notes.ts'
import { Button } from '../foundation/controls/Button.tsx'
import {
  Dialog,
  DialogContent,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../foundation/controls/Dialog.tsx'
import { FieldError } from '../foundation/controls/FieldError.tsx'
import { Input } from '../foundation/controls/Input.tsx'
import { Textarea } from '../foundation/controls/Textarea.tsx'
import { useOpener, useReturnedText } from '../foundation/state/droppedText.ts'
import { itemTarget } from '../foundation/state/screens.ts'
import { readStoredText, writeStored } from '../foundation/storedChoices.ts'
import { useLastShown } from '../foundation/useLastShown.ts'
import { useLeaveGuard } from '../foundation/useLeaveGuard.ts'
import { useRequest } from '../foundation/useRequest.ts'
import { useStill } from '../foundation/useStill.ts'
import { withoutBlankLines } from './withoutBlankLines.ts'

const AUTHOR_STORAGE_KEY = 'note-author-name'

interface HeldNote {
  note: Note | null
  name: string
  text: string
  /** It is shown once more where others have deleted it. */
  item: object
}

export interface NoteFormRequest {
  /** Null for a new comment. */
  note: Note | null
}

interface NoteFormDialogProps extends Omit<NoteFormProps, 'open' | 'note'> {
  /** Null while the dialog is closed. */
  request: NoteFormRequest | null
  /** Opens it once more. */
  onReopen: (request: NoteFormRequest) => void
}

export function NoteFormDialog({ request, onReopen, ...form }: NoteFormDialogProps) {
  useOpener<HeldNote>(commentsKey(form.item.id), ({ note }) => onReopen({ note }))
  const { shown, round } = useLastShown(request)
  return shown && <NoteForm key={round} open={request !== null} note={shown.note} {...form} />
}

function commentsKey(entityId: string): string {
  return `comments ${entityId}`
}

interface NoteFormProps {
  entityType: EntityType
  item: { id: string }
  open: boolean
  note: Note | null
  /** The library whose members read it; null: nobody else does. */
  team: string | null
  /** Why nothing can be saved here; empty where it can. */
  readOnlyReason: string
  onSave: (note: Note | null, fields: NoteInput) => Promise<void>
  onDelete: (note: Note) => Promise<void>
  onClose: () => void
}

function NoteForm({
  entityType,
  item,
  open,
  note,
  team,
  readOnlyReason,
  onSave,
  onDelete,
  onClose,
}: NoteFormProps) {
  const key = note ? `comment ${note.id}` : `new comment ${item.id}`
  const returned = useReturnedText<HeldNote>(key)
  const [name, setName] = useState(
    () => returned?.name ?? (note ? note.author : readStoredText(AUTHOR_STORAGE_KEY)) ?? '',
  )
  const [text, setText] = useState(returned?.text ?? note?.content ?? '')
  // A team knows who wrote a comment.
  const askName = team === null
  const [asksDelete, setAsksDelete] = useState(false)
  const { run, running, problem } = useRequest()
  const form = useStill<HTMLFormElement>(running)
  const content = withoutBlankLines(text)
  const hasEdits = content !== withoutBlankLines(note?.content ?? '')
  const canSave = content !== '' && readOnlyReason === '' && !running
  const held: HeldNote = { note, name, text, item }
  const { leave, settle, noteFocus } = useLeaveGuard(
    hasEdits,
    {
      title: 'Discard your comment?',
      text: "You'll lose what you've written. Keep editing to go back and save.",
      discardLabel: 'Discard Comment',
    },
    {
      open,
      close: onClose,
      text: {
        key,
        opener: commentsKey(item.id),
        target: itemTarget(entityType, item.id),
        held,
        what: 'Your comment',
        changes: note?.id,
      },
    },
  )

  function finish() {
    settle()
    onClose()
  }
  function save(event: FormEvent) {
    event.preventDefault()
    if (!canSave) return
    const author = askName ? name.trim() : ''
    if (askName) writeStored(AUTHOR_STORAGE_KEY, author)
    run(() => onSave(note, { content, author: author || null }).then(finish))
  }

  return (
    // Closed before its answer is there, it would take the next comment's form along.
    <Dialog open={open} onOpenChange={() => running || leave()}>
      <DialogContent aria-describedby={undefined}>
        <DialogHeader>
          <DialogTitle>{note ? 'Edit comment' : 'Add comment'}</DialogTitle>
        </DialogHeader>
        {note && asksDelete ? (
          <DeleteQuestion
            running={running}
            problem={problem}
            onCancel={() => setAsksDelete(false)}
            onDelete={() => run(() => onDelete(note).then(finish))}
          />
        ) : (
          <form
            ref={form}
            onSubmit={save}
            onFocusCapture={noteFocus}
            className="flex flex-col gap-5"
          >
            <div className="flex flex-col gap-3">
              {askName && (
                <Input
                  aria-label="Your name"
                  placeholder="Your name (optional)"
                  value={name}
                  onChange={(event) => setName(event.target.value)}
                />
              )}
              <Textarea
                autoFocus
                rows={4}
                aria-label="Comment"
                placeholder="Add a comment…"
                value={text}
                onChange={(event) => setText(event.target.value)}
              />
              {team !== null && readOnlyReason === '' && (
                <p className="text-caption text-text-3">
                  Everyone in {team} who has comments turned on will see it.
                </p>
              )}
              <FieldError>{problem || readOnlyReason}</FieldError>
            </div>
            <DialogFooter>
              {note && (
                <Button
                  variant="ghost"
                  disabled={running}
                  onClick={() => setAsksDelete(true)}
                  className="mr-auto text-danger not-aria-disabled:hover:text-danger"
                >
                  <Trash2 aria-hidden />
                  Delete
                </Button>
              )}
              <Button variant="outline" disabled={running} onClick={onClose}>
                Cancel
              </Button>
              <Button type="submit" saves disabled={!canSave}>
                {running ? 'Saving…' : 'Save'}
              </Button>
            </DialogFooter>
          </form>
        )}
      </DialogContent>
    </Dialog>
  )
}

interface DeleteQuestionProps {
  running: boolean
  problem: string
  onCancel: () => void
  onDelete: () => void
}

function DeleteQuestion({ running, problem, onCancel, onDelete }: DeleteQuestionProps) {
  return (
    <>
      <p>Delete this comment? This can't be undone.</p>
      <FieldError>{problem}</FieldError>
      <DialogFooter>
        <Button autoFocus variant="outline" disabled={running} onClick={onCancel}>
          Cancel
        </Button>
        <Button variant="destructive" busy={running} onClick={onDelete}>
          <Trash2 aria-hidden />
          Delete
        </Button>
      </DialogFooter>
    </>
  )
}
