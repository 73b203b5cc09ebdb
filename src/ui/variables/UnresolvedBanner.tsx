import { TriangleAlert } from 'lucide-react'
import { useNavigation } from '../foundation/state/useNavigation.tsx'
import { useUnresolvedCount } from '../library/useUnresolvedCount.ts'

/** Says how much uses a variable that nobody has made yet; nothing when all is there. */
export function UnresolvedBanner() {
  const count = useUnresolvedCount()
  const { guardCurrentScreen, listAll } = useNavigation()
  if (count === 0) return null

  const showThem = () => guardCurrentScreen(() => listAll({ unresolvedOnly: true }))
  return (
    <p className="flex h-9 shrink-0 items-center gap-2 border-b px-5">
      <TriangleAlert aria-hidden className="text-ember" />
      <span dir="auto" className="truncate">
        {count === 1
          ? '1 block or prompt uses a variable that doesn’t exist yet.'
          : `${count} blocks and prompts use variables that don’t exist yet.`}
      </span>
      <button
        type="button"
        onClick={showThem}
        className="shrink-0 rounded-chip font-medium text-accent hover:underline"
      >
        Show them
      </button>
    </p>
  )
}
