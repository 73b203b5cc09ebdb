import { type ComponentProps, type RefObject, useLayoutEffect, useRef } from 'react'
import { isSameList } from '../isSameList.ts'
import { useKept } from './useKept.ts'

interface KeptScrollerProps extends Omit<ComponentProps<'div'>, 'ref'> {
  /** Unique on its screen. */
  name: string
  /** What makes it show something else, which begins at its top. */
  list?: readonly unknown[]
}

/** An element that scrolls: whoever comes back to the screen finds it where they left it. */
export function KeptScroller({ name, list, ...props }: KeptScrollerProps) {
  const scroller = useRef<HTMLDivElement>(null)
  useKeptPlace(scroller, name, list)
  return <div ref={scroller} {...props} />
}

interface Place {
  /** What was listed there. */
  list: readonly unknown[]
  top: number
}

/** What `KeptScroller` does, for an element that has a reference already. */
export function useKeptPlace(
  scroller: RefObject<HTMLElement | null>,
  name: string,
  list: readonly unknown[] = [],
) {
  const kept = useKept()
  const latest = useRef(list)
  const goal = useRef(0)

  useLayoutEffect(() => {
    if (isSameList(latest.current, list)) return
    latest.current = list
    goal.current = 0
    if (scroller.current) scroller.current.scrollTop = 0
  })
  useLayoutEffect(() => {
    const area = scroller.current
    if (!area) return
    const left = kept.get(name) as Place | undefined
    goal.current = left && isSameList(left.list, latest.current) ? left.top : 0
    const note = () => kept.set(name, { list: latest.current, top: area.scrollTop } satisfies Place)
    area.addEventListener('scroll', note, { passive: true })
    return () => area.removeEventListener('scroll', note)
  }, [kept, name, scroller])

  // After every drawing: what there is to scroll may come later than the screen.
  useLayoutEffect(() => {
    const area = scroller.current
    if (!area || goal.current === 0) return
    const sizes = new ResizeObserver(() => {
      if (area.scrollHeight <= area.clientHeight) return
      // Something else may have been brought into sight.
      if (area.scrollTop === 0) area.scrollTop = goal.current
      goal.current = 0
      sizes.disconnect()
    })
    for (const part of area.children) sizes.observe(part)
    return () => sizes.disconnect()
  })
}
