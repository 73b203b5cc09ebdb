import { ChevronLeft, ChevronRight, Plus } from 'lucide-react'
import { type ComponentProps, type ReactNode, useState } from 'react'
import { announce } from '../../foundation/announce.ts'
import { Button } from '../../foundation/controls/Button.tsx'
import { FieldError } from '../../foundation/controls/FieldError.tsx'
import { IconButton } from '../../foundation/controls/IconButton.tsx'
import { keepFocus } from '../../foundation/controls/keepFocus.ts'
import { timeLabel } from '../../foundation/dates.ts'
import { useOpener } from '../../foundation/state/droppedText.ts'
import { PaneDock } from '../PaneDock.tsx'
import { DeleteEntry } from './DeleteEntry.tsx'
import type { ExpectedOutputDisplayEntry, WrittenOutput } from './displayEntries.ts'
import { ExpectedOutputForm } from './ExpectedOutputForm.tsx'

interface ExpectedOutputDockProps {
  /** The newest first; undefined until they are loaded. */
  entries: readonly ExpectedOutputDisplayEntry[] | undefined
  /** Why they couldn't be loaded. */
  problem?: string
  /** Why nothing can be added; empty where it can. */
  readOnlyReason?: string
  /** Stands with each entry. */
  note?: string
  /** The one to begin with, in an open dock: something about it should be read. */
  startId?: string | undefined
  /** Gives the id of the new one. */
  onAdd: (written: WrittenOutput) => Promise<string>
  asksBeforeDelete?: boolean
  onDelete: (id: string) => Promise<void>
  renderAttachment: (entry: ExpectedOutputDisplayEntry) => ReactNode
  /** How its form comes back. */
  again: ComponentProps<typeof ExpectedOutputForm>['again']
}

/** Shows results one at a time, and takes new ones. */
export function ExpectedOutputDock({
  entries,
  problem,
  readOnlyReason = '',
  note,
  startId,
  onAdd,
  asksBeforeDelete = false,
  onDelete,
  renderAttachment,
  again,
}: ExpectedOutputDockProps) {
  const [open, setOpen] = useState(startId !== undefined)
  const [form, setForm] = useState<'unused' | 'open' | 'closed'>('unused')
  /** How often the form was opened to bring a text back: an open one begins anew for that. */
  const [returns, setReturns] = useState(0)
  /** It stays in sight when others add theirs. */
  const [shownId, setShownId] = useState(startId)
  useOpener(again.key, () => {
    setOpen(true)
    setForm('open')
    setReturns(returns + 1)
  })
  const count = entries?.length ?? 0
  /** 0: the newest. */
  const position = Math.max(0, entries?.findIndex(({ id }) => id === shownId) ?? 0)
  const entry = entries?.[position]
  if (entry && shownId === undefined) setShownId(entry.id)

  async function add(written: WrittenOutput) {
    setShownId(await onAdd(written))
    announce('Result added')
  }
  async function remove(id: string) {
    await onDelete(id)
    announce('Deleted')
    setShownId((entries?.[position + 1] ?? entries?.[position - 1])?.id)
  }

  function content() {
    // A list that can't be read again takes nothing from what is being written.
    if (form === 'open') {
      return (
        <ExpectedOutputForm
          key={returns}
          readOnlyReason={readOnlyReason}
          onSubmit={add}
          onClose={() => setForm('closed')}
          again={again}
        />
      )
    }
    if (problem) return <FieldError>{problem}</FieldError>
    if (!entries) return <p className="text-text-3">Loading…</p>
    return (
      <div className="flex flex-col gap-2.5">
        <div className="flex flex-wrap items-center gap-1">
          <Button
            // Gets the focus back from the form.
            ref={form === 'closed' ? keepFocus : undefined}
            variant="outline"
            size="row"
            onClick={() => setForm('open')}
            className="mr-auto"
          >
            <Plus aria-hidden />
            Add result
          </Button>
          {count > 1 && (
            <EntryPager
              position={position}
              count={count}
              onChange={(position) => setShownId(entries[position]?.id)}
            />
          )}
        </div>
        {entry ? (
          <>
            <p className="text-caption text-text-3">
              {timeLabel(entry.createdAt)} · <span className="text-text">{entry.aiTool}</span>
              {entry.aiModel && `, ${entry.aiModel}`}
            </p>
            {note && <p className="text-caption text-text-3">{note}</p>}
            {entry.unreadable && (
              <p className="text-text-3">This text is damaged and can’t be read.</p>
            )}
            {entry.content && (
              <p
                dir="auto"
                className="rounded-field border bg-chrome px-3 py-2 text-body wrap-anywhere whitespace-pre-wrap"
              >
                {entry.content}
              </p>
            )}
            {renderAttachment(entry)}
            <DeleteEntry
              asks={asksBeforeDelete}
              hasFile={entry.attachment !== null}
              onDelete={() => remove(entry.id)}
            />
          </>
        ) : (
          <p className="text-text-3">No expected output recorded yet.</p>
        )}
      </div>
    )
  }

  return (
    <PaneDock
      title="Expected Output"
      count={count}
      open={open}
      onOpenChange={setOpen}
      isWriting={form === 'open'}
      className="min-h-55"
    >
      {content()}
    </PaneDock>
  )
}

interface EntryPagerProps {
  position: number
  count: number
  onChange: (position: number) => void
}

function EntryPager({ position, count, onChange }: EntryPagerProps) {
  return (
    <div className="flex items-center gap-1">
      <IconButton
        label="Older entry"
        size="icon-row"
        disabled={position === count - 1}
        onClick={() => onChange(position + 1)}
      >
        <ChevronLeft aria-hidden />
      </IconButton>
      <span className="text-caption whitespace-nowrap text-text-2 tabular-nums">
        Entry {count - position} of {count}
      </span>
      <IconButton
        label="Newer entry"
        size="icon-row"
        disabled={position === 0}
        onClick={() => onChange(position - 1)}
      >
        <ChevronRight aria-hidden />
      </IconButton>
    </div>
  )
}
