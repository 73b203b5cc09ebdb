import { Users } from 'lucide-react'
import { PERSONAL_LIBRARY_ID } from '../../shared/items.ts'
import { Badge } from '../foundation/controls/Badge.tsx'
import { cn } from '../foundation/controls/cn.ts'
import { useLibraries } from '../foundation/state/useLibraries.tsx'

/** Names the library of an item that isn't in the personal one. */
export function LibraryBadge({ name, className }: { name: string; className?: string }) {
  return (
    <Badge
      variant="outline"
      title={`In the ${name} library`}
      className={cn('max-w-[min(10rem,100%)]', className)}
    >
      <Users aria-hidden />
      <span dir="auto" className="truncate">
        {name}
      </span>
    </Badge>
  )
}

/** Where there is no room for the name: it says so to the pointer and to screen readers. */
export function LibraryMark({ libraryId, className }: { libraryId: string; className?: string }) {
  const name = useLibraries().libraryName(libraryId)
  if (libraryId === PERSONAL_LIBRARY_ID) return null
  const label = `In the ${name} library`
  return (
    <span role="img" aria-label={label} title={label} className={cn('flex shrink-0', className)}>
      <Users aria-hidden className="size-3.5 text-text-3" />
    </span>
  )
}

/** In a table's column of libraries. */
export function LibraryOf({ libraryId }: { libraryId: string }) {
  const name = useLibraries().libraryName(libraryId)
  return libraryId === PERSONAL_LIBRARY_ID ? (
    name
  ) : (
    <LibraryBadge name={name} className="align-middle" />
  )
}
