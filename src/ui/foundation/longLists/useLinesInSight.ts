import { type RefObject, useLayoutEffect, useState } from 'react'
import { flushSync } from 'react-dom'
import { findScroller } from './scrolling.ts'

/** Lines are drawn in bundles, so that most scrolling draws nothing new. */
const BUNDLE = 8

/**
 * Which lines of a long run are to be drawn: from `first` up to, not including, `end`. `heights` is
 * the height of each, or where each begins, and `run` is the element that is as high as all of
 * them. The lines next to those in sight are among them, so that the keyboard can go there.
 */
export function useLinesInSight(
  run: RefObject<HTMLElement | null>,
  lineCount: number,
  heights: number | readonly number[],
): { first: number; end: number } {
  const [{ first, end }, setRange] = useState({ first: 0, end: 2 * BUNDLE })

  useLayoutEffect(() => {
    const element = run.current
    if (!element) return
    let scroller: HTMLElement | null = null

    function follow(found: HTMLElement) {
      scroller = found
      sizes.observe(found)
      // What stands above the run may grow or shrink, and moves it without any scrolling.
      for (const part of found.children) sizes.observe(part)
      found.addEventListener('scroll', look, { passive: true })
    }
    function lineAt(y: number) {
      return typeof heights === 'number' ? y / heights : heights.findLastIndex((top) => top <= y)
    }
    function look() {
      const around = scroller ?? findScroller(element!)
      if (!around) return
      if (!scroller) follow(around)
      const sight = around.getBoundingClientRect()
      const { top } = element!.getBoundingClientRect()
      const first = bundleAt(lineAt(sight.top - top) - 1)
      const end = bundleAt(lineAt(sight.bottom - top) + 1) + BUNDLE
      flushSync(() => setRange((held) => (isCovered(held, first, end) ? held : { first, end })))
    }
    // It looks as soon as the screen is laid out, and before that is seen. To ask for a layout
    // right now would double the work of opening a screen.
    const sizes = new ResizeObserver(look)
    sizes.observe(element)
    return () => {
      sizes.disconnect()
      scroller?.removeEventListener('scroll', look)
    }
  }, [run, heights])

  return { first: Math.min(first, lineCount), end: Math.min(end, lineCount) }
}

/** A bundle too many costs less than drawing all of them again without it. */
function isCovered(drawn: { first: number; end: number }, first: number, end: number): boolean {
  const surplus = drawn.end - drawn.first - (end - first)
  return drawn.first <= first && end <= drawn.end && surplus <= BUNDLE
}

function bundleAt(line: number): number {
  return Math.max(0, Math.floor(line / BUNDLE) * BUNDLE)
}
