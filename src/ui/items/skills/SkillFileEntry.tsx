import { Pencil, SquareArrowOutUpRight, Trash2 } from 'lucide-react'
import { Badge } from '../../foundation/controls/Badge.tsx'
import { FieldError } from '../../foundation/controls/FieldError.tsx'
import { IconButton } from '../../foundation/controls/IconButton.tsx'
import { focusBefore } from '../../foundation/controls/keepFocus.ts'
import type { SkillFileRow } from './fileRows.ts'

interface SkillFileEntryProps {
  row: SkillFileRow
  /** For a link to a document that can be opened. */
  onOpenDocument?: (() => void) | undefined
  onEdit: () => void
  onRemove: () => void
}

/** One of a Skill's files, and what is amiss with it. */
export function SkillFileEntry({ row, onOpenDocument, onEdit, onRemove }: SkillFileEntryProps) {
  const { path, badge, detail, linkedLine, problems, notes } = row
  return (
    <li className="flex flex-col gap-0.5 border-b py-2.5">
      <div className="flex items-center gap-2">
        <span className="flex min-w-0 flex-1 flex-wrap items-center gap-x-2 gap-y-1">
          <span className="font-mono text-small wrap-anywhere">{path}</span>
          <Badge variant="secondary">{badge}</Badge>
          <span className="text-caption text-text-3">{detail}</span>
        </span>
        {onOpenDocument && (
          <IconButton label="Open document" size="icon-row" onClick={onOpenDocument}>
            <SquareArrowOutUpRight aria-hidden />
          </IconButton>
        )}
        <IconButton label={`Edit ${path}`} hint="Edit" size="icon-row" onClick={onEdit}>
          <Pencil aria-hidden />
        </IconButton>
        <IconButton
          label={`Remove ${path}`}
          hint="Remove"
          size="icon-row"
          onClick={(event) => {
            focusBefore(event.currentTarget.closest('li'))
            onRemove()
          }}
        >
          <Trash2 aria-hidden />
        </IconButton>
      </div>
      <p className="text-caption text-text-3">{linkedLine}</p>
      {problems.map((problem) => (
        <FieldError key={problem}>{problem}</FieldError>
      ))}
      {notes.map((note) => (
        <p key={note} className="text-caption text-ember">
          {note}
        </p>
      ))}
    </li>
  )
}
