import { Heart } from 'lucide-react'
import { cn } from '../foundation/controls/cn.ts'
import { SIZE_CLASSES } from '../foundation/controls/iconSizes.ts'
import { useRowTabIndex } from '../foundation/controls/rowControls.ts'

interface FavoriteHeartProps {
  favorite: boolean
  onToggle: () => void
  size?: keyof typeof SIZE_CLASSES
  className?: string | undefined
}

export function FavoriteHeart({ favorite, onToggle, size = 'sm', className }: FavoriteHeartProps) {
  return (
    <button
      type="button"
      tabIndex={useRowTabIndex()}
      aria-label={favorite ? 'Remove from favorites' : 'Add to favorites'}
      aria-pressed={favorite}
      title={favorite ? 'Favorited' : 'Add to favorites'}
      onClick={onToggle}
      className={cn('flex text-text-3 aria-pressed:text-heart', className)}
    >
      <Heart aria-hidden className={cn(SIZE_CLASSES[size], favorite && 'fill-current')} />
    </button>
  )
}
