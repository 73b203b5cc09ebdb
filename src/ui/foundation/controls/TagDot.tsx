/*
 * Draws a dot coloured by `tagColor`; forced colours leave it as it is, and screen readers skip
 * it.
 */
import { cn } from './cn.ts'
import { tagColor } from './tagColor.ts'

export function TagDot({ tag, className }: { tag: string; className?: string | undefined }) {
  return (
    <span
      aria-hidden
      className={cn(
        'forced-color-adjust-none inline-block size-2 shrink-0 rounded-full',
        className,
      )}
      style={{ backgroundColor: tagColor(tag) }}
    />
  )
}
