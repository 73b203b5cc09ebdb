import { type RefObject, useEffect, useRef } from 'react'
import type { CanvasEntry } from '../composition/build.ts'

/**
 * Scrolls to a card that has just come in below the others, and to the card with the focus when
 * cards have changed places.
 */
export function useCardsInSight(
  canvas: RefObject<HTMLElement | null>,
  entries: readonly CanvasEntry[],
) {
  const before = useRef(entries)
  useEffect(() => {
    const wasThere = before.current
    before.current = entries
    const isSame = entries.length === wasThere.length && entries.every(isAt(wasThere))
    if (isSame) return

    const newest = entries.at(-1)
    const isAdded = entries.length === wasThere.length + 1 && newest !== wasThere.at(-1)
    // Where a card has gone, the next one gets the focus only after this.
    const frame = requestAnimationFrame(() => {
      const focused = document.activeElement
      const card = isAdded
        ? canvas.current?.querySelector(`[data-canvas-entry="${newest?.instanceId}"]`)
        : canvas.current?.contains(focused) && focused?.closest('[data-canvas-entry]')
      if (!card) return
      card.scrollIntoView({ block: 'nearest' })
      // The card may be larger than the canvas.
      if (card.contains(focused)) focused?.scrollIntoView({ block: 'nearest' })
    })
    return () => cancelAnimationFrame(frame)
  }, [canvas, entries])
}

function isAt(others: readonly CanvasEntry[]) {
  return ({ instanceId }: CanvasEntry, index: number) => others[index]?.instanceId === instanceId
}
