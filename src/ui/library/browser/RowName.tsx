import { CircleAlert } from 'lucide-react'
import type { Icon } from '../../foundation/Icon.ts'

interface RowNameProps {
  icon?: Icon
  name: string
  /** False where a click on the row does nothing. */
  opens?: boolean
  /** Its text can't be read. */
  damaged?: boolean | undefined
}

/** The name on a row or tile. A click on it is one on the row, and Enter on the row one on it. */
export function RowName({ icon: Icon, name, opens = true, damaged }: RowNameProps) {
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
    </span>
  )
}
