import type { KeyboardEvent } from 'react'
import { cn } from '../foundation/controls/cn.ts'
import { useRowTabIndex } from '../foundation/controls/rowControls.ts'

const STARS = [1, 2, 3, 4, 5] as const
const SIZES = { sm: 'h-3.5 w-17.5', md: 'h-4 w-20' }

interface StarRatingProps {
  /** 1 to 5, with a fraction for an average; null: not rated. */
  value: number | null
  onChange?: (rating: number | null) => void
  readOnly?: boolean
  size?: keyof typeof SIZES
  className?: string | undefined
}

/**
 * Five stars; a click on the present rating takes it away. In the rows of a list they are one stop
 * for the Tab key, and the arrow keys go from star to star.
 */
export function StarRating({
  value,
  onChange,
  readOnly = false,
  size = 'sm',
  className,
}: StarRatingProps) {
  const rowTabIndex = useRowTabIndex()
  const otherStars = rowTabIndex === undefined ? undefined : -1
  const filled = Math.round(value ?? 0)
  // One picture for all five, since a list has dozens of them.
  const stars = (
    <svg viewBox="0 0 120 24" aria-hidden="true" className="absolute inset-0 stroke-[1.75]">
      <path d={starsPath(0, filled)} className="fill-star stroke-star" />
      <path d={starsPath(filled, 5)} className="fill-none stroke-line-2" />
    </svg>
  )
  const classes = cn('relative inline-flex align-middle', SIZES[size], className)
  if (readOnly) return <span className={classes}>{stars}</span>

  return (
    <span
      role="radiogroup"
      aria-label="Rating"
      onKeyDown={rowTabIndex === undefined ? undefined : moveToStar}
      className={classes}
    >
      {stars}
      {STARS.map((star) => (
        <button
          key={star}
          type="button"
          tabIndex={star === Math.max(1, filled) ? rowTabIndex : otherStars}
          aria-label={`Rate ${star} of 5 stars`}
          aria-pressed={star <= filled}
          onClick={() => onChange?.(star === value ? null : star)}
          className="relative flex-1"
        />
      ))}
    </span>
  )
}

function moveToStar(event: KeyboardEvent) {
  const star = event.target as HTMLElement
  const next = { ArrowLeft: star.previousElementSibling, ArrowRight: star.nextElementSibling }[
    event.key
  ]
  if (next === undefined) return
  event.preventDefault()
  if (next instanceof HTMLButtonElement) next.focus()
}

function starsPath(start: number, end: number): string {
  let path = ''
  for (let star = start; star < end; star++) {
    path += `M${star * 24 + 12} 2.6l2.9 5.9 6.5.95-4.7 4.6 1.1 6.45-5.8-3.05-5.8 3.05 1.1-6.45-4.7-4.6 6.5-.95z`
  }
  return path
}
