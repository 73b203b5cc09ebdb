import { Heart } from 'lucide-react'
import { cn } from '../foundation/controls/cn.ts'
import { useRowTabIndex } from '../foundation/controls/rowControls.ts'

const SIZES = { sm: 'size-3.5', md: 'size-4' }

interface FavoriteHeartProps {
  favorite: boolean
  onToggle: () => void
  size?: keyof typeof SIZES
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
      <Heart aria-hidden className={cn(SIZES[size], favorite && 'fill-current')} />
    </button>
  )
}
