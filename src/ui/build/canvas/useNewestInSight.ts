import { type RefObject, useEffect, useRef } from 'react'
import type { CanvasEntry } from '../composition/build.ts'

/** Scrolls to a card that has just come in below the others. */
export function useNewestInSight(
  canvas: RefObject<HTMLElement | null>,
  entries: readonly CanvasEntry[],
) {
  const before = useRef(entries)
  useEffect(() => {
    const isAdded = entries.length === before.current.length + 1
    const newest = entries.at(-1)
    if (isAdded && newest !== before.current.at(-1)) {
      const card = canvas.current?.querySelector(`[data-canvas-entry="${newest?.instanceId}"]`)
      card?.scrollIntoView({ block: 'nearest' })
    }
    before.current = entries
  }, [canvas, entries])
}
