import { type RefObject, useEffect, useState } from 'react'

/** The part of a box that has to be in sight at once. */
const MOST = 0.75

/**
 * The boxes that were in sight with the values that came into them, by whatever way the person went
 * through them. The caller adds those that had the focus.
 */
export function useSeenBoxes(
  boxes: RefObject<readonly (Element | null)[]>,
  values: ReadonlyMap<string, unknown>,
): Set<Element> {
  const [seen] = useState(() => new Set<Element>())
  useEffect(() => {
    // Until they are there, the boxes are lower, and more of them in sight.
    if (values.size === 0) return
    const note = (changes: readonly IntersectionObserverEntry[]) => {
      for (const { target, intersectionRatio } of changes) {
        if (intersectionRatio >= MOST) seen.add(target)
      }
    }
    const observer = new IntersectionObserver(note, { threshold: MOST })
    for (const box of boxes.current) if (box) observer.observe(box)
    return () => observer.disconnect()
  }, [boxes, values, seen])
  return seen
}
