import type { ComponentType } from 'react'

/** An icon of lucide, or one drawn like it. */
export type Icon = ComponentType<{
  className?: string | undefined
  'aria-hidden'?: boolean | undefined
}>
