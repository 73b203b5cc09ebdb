import { MessageSquare, Plus } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import type { EntityType, Note } from '../../shared/items.ts'
import type { NoteInput } from '../../shared/schemas/notes.ts'
import { announce } from '../foundation/announce.ts'
import { apiClient } from '../foundation/api/apiClient.ts'
import { FieldError } from '../foundation/controls/FieldError.tsx'
import { IconButton } from '../foundation/controls/IconButton.tsx'
import { keepFocusInScreen } from '../foundation/controls/keepFocus.ts'
import { timeLabel } from '../foundation/dates.ts'
import { useLibraries } from '../foundation/state/useLibraries.tsx'
import { useSettings } from '../foundation/state/useSettings.tsx'
import { useLibraryRefreshed } from '../foundation/state/windowEvents.ts'
import { useAnswer } from '../foundation/useAnswer.ts'
import { CommentAuthor } from './AuthorNames.tsx'
import { explainGone, NOTHING_TO_ADD_TO } from './form/useItemSave.ts'
import { NoteFormDialog, type NoteFormRequest } from './NoteFormDialog.tsx'
import { PaneDock } from './PaneDock.tsx'

interface NotesPanelProps {
  entityType: EntityType
  item: { id: string; libraryId: string }
}

/** The comments on an item, the oldest first. */
export function NotesPanel({ entityType, item }: NotesPanelProps) {
  const { id, libraryId } = item
  const { commentsDefaultExpanded } = useSettings().settings
  const { readOnlyReason, teamLibraryNameFor } = useLibraries()
  const [open, setOpen] = useState(commentsDefaultExpanded)
  const [request, setRequest] = useState<NoteFormRequest | null>(null)
  /** The last one that was written here: the list may be longer than its panel. */
  const [newestId, setNewestId] = useState('')
  const api = apiClient[`${entityType}s`]
  const {
    answer: notes,
    problem,
    reload,
  } = useAnswer(() => api.notes(id), [entityType, id, libraryId], 'Could not load comments.')
  useLibraryRefreshed(reload)

  async function save(note: Note | null, fields: NoteInput) {
    if (note) {
      await apiClient.notes
        .update(note.id, { ...fields, began: note })
        .catch(explainGone('comment'))
      announce('Saved')
    } else {
      const added = await api.addNote(id, fields).catch(explainGone(entityType, NOTHING_TO_ADD_TO))
      announce('Comment added')
      setNewestId(added.id)
      setOpen(true)
    }
    reload()
  }

  function content() {
    if (problem) return <FieldError>{problem}</FieldError>
    if (!notes) return <p className="text-text-3">Loading…</p>
    if (notes.length === 0) {
      return <p className="text-text-3">No comments yet — be the first to add one.</p>
    }
    return notes.map((note) => (
      <NoteRow
        key={note.id}
        note={note}
        libraryId={libraryId}
        isNewest={note.id === newestId}
        onOpen={() => setRequest({ note })}
      />
    ))
  }

  return (
    <>
      <PaneDock
        icon={<MessageSquare aria-hidden />}
        title="Comments"
        count={notes?.length ?? 0}
        open={open}
        onOpenChange={setOpen}
        action={
          <IconButton
            label="Add comment"
            size="icon-row"
            onClick={() => setRequest({ note: null })}
          >
            <Plus aria-hidden />
          </IconButton>
        }
        className="min-h-40"
      >
        <div className="px-1">{content()}</div>
      </PaneDock>
      <NoteFormDialog
        entityType={entityType}
        item={item}
        request={request}
        team={teamLibraryNameFor([libraryId])}
        readOnlyReason={readOnlyReason(libraryId)}
        onSave={save}
        onDelete={async (note) => {
          await apiClient.notes.delete(note.id)
          announce('Deleted')
          reload()
        }}
        onClose={() => setRequest(null)}
        onReopen={setRequest}
      />
    </>
  )
}

interface NoteRowProps {
  note: Note
  libraryId: string
  isNewest: boolean
  onOpen: () => void
}

function NoteRow({ note, libraryId, isNewest, onOpen }: NoteRowProps) {
  const row = useRef<HTMLButtonElement>(null)
  useEffect(() => {
    if (isNewest) row.current?.scrollIntoView({ block: 'nearest' })
  }, [isNewest])
  // The dialog that deleted it gives the focus back to it before it goes.
  useEffect(() => keepFocusInScreen, [])
  return (
    <button
      ref={row}
      type="button"
      onClick={onOpen}
      className="-mx-2 mb-1 block w-[calc(100%+1rem)] rounded-row px-2 py-1 text-left hover:bg-hover"
    >
      <span className="block text-caption text-text-3">
        <CommentAuthor libraryId={libraryId} note={note} /> · {timeLabel(note.createdAt)}
        {note.updatedAt !== note.createdAt && ' (edited)'}
      </span>
      <span dir="auto" className="line-clamp-2 wrap-anywhere whitespace-pre-wrap">
        {note.unreadable ? 'This comment is damaged and can’t be read.' : note.content}
      </span>
    </button>
  )
}
