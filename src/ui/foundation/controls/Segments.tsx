import { RadioGroup as Primitive } from 'radix-ui'
import type { ReactNode } from 'react'
import { cn } from './cn.ts'
import { Hint } from './Tooltip.tsx'

interface Segment<Value extends string> {
  value: Value
  label: string
  icon?: ReactNode
}

interface SegmentsProps<Value extends string> {
  /** Names the whole choice for screen readers. */
  label: string
  segments: readonly Segment<Value>[]
  value: Value
  onChange: (value: Value) => void
  /** Shows the icons alone; the labels are then tooltips. */
  iconsOnly?: boolean
  disabled?: boolean
  className?: string
}

/**
 * The look, for tabs too. The chosen one is known by its aria state: a tooltip around a segment
 * writes its own `data-state`.
 */
export const SEGMENTS = 'inline-flex h-8 shrink-0 rounded-field bg-track p-0.5'
export const SEGMENT =
  'inline-flex items-center gap-1.5 rounded-row text-small font-medium text-text-2 transition-colors hover:text-text disabled:cursor-not-allowed disabled:opacity-50 aria-checked:bg-track-chosen aria-checked:text-text aria-checked:shadow-segment aria-selected:bg-track-chosen aria-selected:text-text aria-selected:shadow-segment'

/** A choice of two or three views. */
export function Segments<Value extends string>({
  label,
  segments,
  value,
  onChange,
  iconsOnly = false,
  disabled = false,
  className,
}: SegmentsProps<Value>) {
  return (
    <Primitive.Root
      aria-label={label}
      value={value}
      onValueChange={(next) => onChange(next as Value)}
      disabled={disabled}
      className={cn(SEGMENTS, className)}
    >
      {segments.map((segment) => {
        const item = (
          <Primitive.Item
            key={segment.value}
            value={segment.value}
            aria-label={segment.label}
            className={cn(SEGMENT, iconsOnly ? 'w-7.5 justify-center' : 'px-2.5')}
          >
            {segment.icon}
            {!iconsOnly && segment.label}
          </Primitive.Item>
        )
        return iconsOnly ? (
          <Hint key={segment.value} text={segment.label}>
            {item}
          </Hint>
        ) : (
          item
        )
      })}
    </Primitive.Root>
  )
}
