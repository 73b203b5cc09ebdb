import { CircleAlert } from 'lucide-react'
import type { Icon } from '../../foundation/Icon.ts'
import { LibraryMark } from '../LibraryBadge.tsx'

interface RowNameProps {
  icon?: Icon
  name: string
  /** False where a click on the row does nothing. */
  opens?: boolean
  /** Its text can't be read. */
  damaged?: boolean | undefined
  /** For a table, whose column of libraries may be out of sight: marks what is a team's. */
  libraryId?: string
}

/** The name on a row or tile. A click on it is one on the row, and Enter on the row one on it. */
export function RowName({ icon: Icon, name, opens = true, damaged, libraryId }: RowNameProps) {
  const label = opens ? (
    <button
      dir="auto"
      type="button"
      data-for-row
      tabIndex={-1}
      className="min-w-0 truncate text-left"
    >
      {name}
    </button>
  ) : (
    <span dir="auto" className="truncate">
      {name}
    </span>
  )
  const text = damaged ? (
    <span title="Its text is damaged" className="flex min-w-0 items-center gap-1.5">
      {label}
      <CircleAlert role="img" aria-label="Its text is damaged" className="shrink-0 text-danger" />
    </span>
  ) : (
    label
  )
  if (!Icon) return text
  return (
    <span className="flex items-center gap-2">
      <Icon aria-hidden className="text-text-2" />
      {text}
      {libraryId && <LibraryMark libraryId={libraryId} />}
    </span>
  )
}
