import { Star } from 'lucide-react'
import { cn } from '../foundation/controls/cn.ts'
import { SIZE_CLASSES } from '../foundation/controls/iconSizes.ts'

const STARS = [1, 2, 3, 4, 5] as const

interface StarRatingProps {
  /** 1 to 5, with a fraction for an average; null: not rated. */
  value: number | null
  onChange?: (rating: number | null) => void
  readOnly?: boolean
  size?: keyof typeof SIZE_CLASSES
  className?: string | undefined
}

/** Five stars; a click on the present rating takes it away. */
export function StarRating({
  value,
  onChange,
  readOnly = false,
  size = 'sm',
  className,
}: StarRatingProps) {
  const filled = Math.round(value ?? 0)
  const star = (position: number) => (
    <Star
      key={position}
      aria-hidden
      className={cn(SIZE_CLASSES[size], position <= filled ? 'fill-star text-star' : 'text-line-2')}
    />
  )
  if (readOnly) return <span className={cn('inline-flex', className)}>{STARS.map(star)}</span>

  return (
    <span role="radiogroup" aria-label="Rating" className={cn('inline-flex', className)}>
      {STARS.map((position) => (
        <button
          key={position}
          type="button"
          aria-label={`Rate ${position} of 5 stars`}
          aria-pressed={position <= filled}
          onClick={() => onChange?.(position === value ? null : position)}
        >
          {star(position)}
        </button>
      ))}
    </span>
  )
}
