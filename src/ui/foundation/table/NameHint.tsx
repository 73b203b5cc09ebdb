import { type RefObject, useEffect, useState } from 'react'
import { createPortal } from 'react-dom'
import { cn } from '../controls/cn.ts'
import { TOOLTIP_LOOK } from '../controls/Tooltip.tsx'
import { freePlace } from './freePlace.ts'

const REST_MS = 1000

interface NameHintProps {
  /** Holds the rows. */
  area: RefObject<HTMLElement | null>
  /** What there is to say about a row, in lines. */
  textOf: (rowKey: string) => string | undefined
}

/**
 * The hint of a whole list, about the row on whose name the pointer rests. It covers no other name: where
 * there is no room for that, it doesn't show.
 */
export function NameHint({ area, textOf }: NameHintProps) {
  const name = useRestedName(area)
  const rowKey = name?.closest<HTMLElement>('[data-row]')?.dataset.row
  const [first, ...lines] = (rowKey && textOf(rowKey)?.split('\n')) || []
  if (!name || !first) return null
  return createPortal(
    <div
      key={rowKey}
      ref={(hint) => {
        if (hint) placeHint(hint, name)
      }}
      aria-hidden // the row says it all by itself
      className={cn(TOOLTIP_LOOK, 'pointer-events-none invisible fixed grid w-max gap-x-4')}
    >
      <span className="max-w-80 font-medium">{first}</span>
      {lines.map((line) => (
        <span key={line} className="max-w-60">
          {line}
        </span>
      ))}
    </div>,
    document.body,
  )
}

/** The name on which the mouse lies still, until it leaves it or something is done. */
function useRestedName(area: RefObject<HTMLElement | null>): HTMLElement | null {
  const [rested, setRested] = useState<HTMLElement | null>(null)
  useEffect(() => {
    let shown: HTMLElement | null = null
    let timer: ReturnType<typeof setTimeout> | undefined
    function show(name: HTMLElement | null) {
      clearTimeout(timer)
      shown = name
      setRested(name)
    }
    function wait({ target, pointerType, buttons }: PointerEvent) {
      const name = (target as Element).closest<HTMLElement>('[data-for-row]')
      if (name && name === shown) return
      show(null)
      if (name && pointerType === 'mouse' && buttons === 0) {
        timer = setTimeout(() => show(name), REST_MS)
      }
    }
    const end = () => show(null)
    const listening = new AbortController()
    const options = { signal: listening.signal, passive: true, capture: true }
    area.current?.addEventListener('pointermove', wait, options)
    area.current?.addEventListener('pointerleave', end, options)
    for (const type of ['pointerdown', 'keydown', 'scroll', 'blur']) {
      window.addEventListener(type, end, options)
    }
    return () => {
      clearTimeout(timer)
      listening.abort()
    }
  }, [area])
  return rested
}

/** Names, and the choices that are open beside them. The headings within a text are none. */
const READABLE = '[data-for-row], [role="dialog"], :is(h1, h2, h3):not(.markdown-text *)'

/** Wider, it would lie over too much else. */
const WIDEST = 640

/**
 * In two columns under its name, or lower and wider where names stand close above each other. The last resort
 * is narrow, beside them.
 */
function placeHint(hint: HTMLElement, name: HTMLElement) {
  const others = [...document.querySelectorAll<HTMLElement>(READABLE)]
    .filter((other) => !other.contains(name) && isInSight(other))
    .map((other) => other.getBoundingClientRect())
  const room = { width: window.innerWidth, height: window.innerHeight }
  for (const columns of [2, 3, 4, 5, 1]) {
    hint.style.gridTemplateColumns = `repeat(${columns}, auto)`
    ;(hint.firstElementChild as HTMLElement).style.gridColumn = columns === 2 ? 'span 2' : ''
    const size = { width: hint.offsetWidth, height: hint.offsetHeight }
    const place =
      size.width <= WIDEST && freePlace(size, name.getBoundingClientRect(), others, room)
    if (!place) continue
    Object.assign(hint.style, {
      left: `${place.left}px`,
      top: `${place.top}px`,
      visibility: 'visible',
    })
    return
  }
}

/** Not scrolled away, and not beneath something else. */
function isInSight(element: HTMLElement): boolean {
  const { left, top, height } = element.getBoundingClientRect()
  return element.contains(document.elementFromPoint(left + 1, top + height / 2))
}
