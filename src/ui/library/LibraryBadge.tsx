import { Users } from 'lucide-react'
import { Badge } from '../foundation/controls/Badge.tsx'
import { cn } from '../foundation/controls/cn.ts'

/** Names the library of an item that isn't in the personal one. */
export function LibraryBadge({ name, className }: { name: string; className?: string }) {
  return (
    <Badge
      variant="outline"
      title={`In the ${name} library`}
      className={cn('max-w-[min(10rem,100%)]', className)}
    >
      <Users aria-hidden />
      <span className="truncate">{name}</span>
    </Badge>
  )
}
