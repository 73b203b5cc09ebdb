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

/** In a table's column of libraries. */
export function LibraryOf({ libraryId }: { libraryId: string }) {
  const name = useLibraries().libraryName(libraryId)
  return libraryId === PERSONAL_LIBRARY_ID ? (
    name
  ) : (
    <LibraryBadge name={name} className="align-middle" />
  )
}
