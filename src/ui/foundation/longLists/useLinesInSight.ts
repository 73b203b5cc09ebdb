import { type RefObject, useLayoutEffect, useState } from 'react'
import { findScroller } from './scrolling.ts'

/** Lines are drawn in bundles, so that most scrolling draws nothing new. */
const BUNDLE = 8

/**
 * Which lines of a long run are to be drawn: from `first` up to, not including, `end`. All
 * lines have the same height, and `run` is the element that is as high as all of them.
 */
export function useLinesInSight(
  run: RefObject<HTMLElement | null>,
  lineCount: number,
  lineHeight: number,
): { first: number; end: number } {
  const [{ first, end }, setRange] = useState({ first: 0, end: 2 * BUNDLE })

  useLayoutEffect(() => {
    const element = run.current
    const scroller = element && findScroller(element)
    if (!scroller) return
    function look() {
      const sight = scroller!.getBoundingClientRect()
      const top = element!.getBoundingClientRect().top
      const first = bundleAt((sight.top - top) / lineHeight)
      const end = bundleAt((sight.bottom - top) / lineHeight) + BUNDLE
      setRange((held) => (held.first === first && held.end === end ? held : { first, end }))
    }
    look()
    const sizes = new ResizeObserver(look)
    sizes.observe(scroller)
    // What stands above the run may grow or shrink, and moves it without any scrolling.
    for (const part of scroller.children) sizes.observe(part)
    scroller.addEventListener('scroll', look, { passive: true })
    return () => {
      sizes.disconnect()
      scroller.removeEventListener('scroll', look)
    }
  }, [run, lineHeight])

  return { first: Math.min(first, lineCount), end: Math.min(end, lineCount) }
}

function bundleAt(line: number): number {
  return Math.max(0, Math.floor(line / BUNDLE) * BUNDLE)
}
