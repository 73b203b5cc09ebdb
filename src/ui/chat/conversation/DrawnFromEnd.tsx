import { type ReactNode, type RefObject, useEffect, useRef, useState } from 'react'

const DRAWN_AT_ONCE = 12
/** So far above what is in sight, earlier ones are drawn already. */
const AHEAD_PX = 1500

interface DrawnFromEndProps<Item> {
  items: readonly Item[]
  /** What scrolls. */
  list: RefObject<HTMLElement | null>
  draw: (item: Item, index: number) => ReactNode
}

/**
 * Draws the end of a long list, and more of what stands before it as the person scrolls up:
 * thousands of messages would stop the page for seconds, and slow down every key.
 */
export function DrawnFromEnd<Item>({ items, list, draw }: DrawnFromEndProps<Item>) {
  const [first, setFirst] = useState(() => Math.max(0, items.length - DRAWN_AT_ONCE))
  const start = useRef<HTMLDivElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: looks again after each step
  useEffect(() => {
    const [box, mark] = [list.current, start.current]
    if (!box || !mark) return
    const observer = new IntersectionObserver(
      (entries) => {
        // A busy page hears of several changes at once.
        if (!entries.at(-1)?.isIntersecting) return
        // At the very top, the browser wouldn't hold what is in sight in its place.
        box.scrollTop ||= 1
        setFirst((first) => Math.max(0, first - DRAWN_AT_ONCE))
      },
      { root: box, rootMargin: `${AHEAD_PX}px 0px 0px` },
    )
    observer.observe(mark)
    return () => observer.disconnect()
  }, [first, list])

  return (
    <>
      {first > 0 && <div ref={start} />}
      {items.slice(first).map((item, index) => draw(item, first + index))}
    </>
  )
}
