import { Heart } from 'lucide-react'
import { cn } from '../../foundation/controls/cn.ts'
import { useAppFilters } from '../../foundation/state/useAppFilters.tsx'
import { StarRating } from '../../library/StarRating.tsx'
import { SidebarSection } from './SidebarSection.tsx'
import type { PickFilter } from './screenAfterFolderPick.ts'

export function FavoriteRatingFilter({ pick }: { pick: PickFilter }) {
  const { favoriteOnly, toggleFavoriteOnly, minRating, setMinRating } = useAppFilters()
  return (
    <SidebarSection title="Favorites & Rating" storageKey="sidebar-favorites-rating-expanded">
      <button
        type="button"
        aria-pressed={favoriteOnly}
        onClick={() => pick(toggleFavoriteOnly, { favoriteOnly: true }, !favoriteOnly)}
        className="flex h-6.5 w-full items-center gap-2 rounded-row px-2 text-text-2 hover:bg-hover hover:text-text aria-pressed:bg-press aria-pressed:font-medium aria-pressed:text-text"
      >
        <Heart aria-hidden className={cn('size-3.5', favoriteOnly && 'fill-heart text-heart')} />
        Favorites
      </button>
      <div className="flex h-6.5 items-center gap-2 px-2 text-caption text-text-3">
        <StarRating
          value={minRating}
          onChange={(rating) =>
            pick(() => setMinRating(rating), { minRating: rating ?? minRating }, rating !== null)
          }
          size="md"
        />
        {minRating !== null && '& up'}
      </div>
    </SidebarSection>
  )
}
