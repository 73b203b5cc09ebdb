import {
  createContext,
  type ReactNode,
  type PointerEvent as ReactPointerEvent,
  use,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useState,
} from 'react'
import { isForControl } from '../controls/isForControl.ts'
import { useOpenLayer } from '../controls/layers.ts'
import type { Icon } from '../Icon.ts'
import { scrollAtEdge } from './scrollAtEdge.ts'

/** A press that ends before the pointer has gone this far is a click. */
const DRAG_DISTANCE = 4

/** A place in the window, as pointer events name it. */
export interface Point {
  x: number
  y: number
}

/** What the pointer has taken hold of, and where the pointer is. */
interface Hold<Dragged> extends Point {
  dragged: Dragged
  source: Element
  isMoving: boolean
}

type TakeHold<Dragged> = (event: ReactPointerEvent, dragged: Dragged) => void
const TakeHoldContext = createContext<TakeHold<never>>(() => {})

/**
 * For the `onPointerDown` of what can be dragged in the `DragArea` around it; while it is, it has
 * `data-dragging`. The controls in it don't drag it.
 */
export function useTakeHold<Dragged>(): TakeHold<Dragged> {
  return use(TakeHoldContext) as TakeHold<Dragged>
}

interface DragAreaProps<Dragged> {
  /** What follows the pointer; null: nothing does. */
  preview: (dragged: Dragged) => { name: string; icon?: Icon } | null
  /**
   * Shows where it would land, in place of what it showed before; null: the drag is over, and
   * nothing stays marked. By hand, not by drawing: to draw hundreds of things anew at each move
   * would make the drag stutter.
   */
  markLanding: (dragged: Dragged, point: Point | null) => void
  onDrop: (dragged: Dragged, point: Point) => void
  children: ReactNode
}

/** Within it, things can be dragged by the pointer. Escape gives a drag up. */
export function DragArea<Dragged>({
  preview,
  markLanding,
  onDrop,
  children,
}: DragAreaProps<Dragged>) {
  const [hold, setHold] = useState<Hold<Dragged> | null>(null)
  const drag = hold?.isMoving ? hold : null
  useOpenLayer(drag !== null, () => {
    setHold(null)
    window.addEventListener('pointerup', swallowClick, { once: true })
  })

  const mark = useEffectEvent(markLanding)
  const source = drag?.source
  const dragged = drag?.dragged
  useLayoutEffect(() => {
    if (!source || dragged === undefined) return
    source.setAttribute('data-dragging', '')
    // For the sidebar beside it. The source itself may be scrolled away, and no longer be there.
    const screen = source.closest('main')
    screen?.setAttribute('data-drag-under-way', '')
    return () => {
      source.removeAttribute('data-dragging')
      screen?.removeAttribute('data-drag-under-way')
      mark(dragged, null)
    }
  }, [source, dragged])
  useLayoutEffect(() => {
    if (drag) mark(drag.dragged, drag)
  }, [drag])

  const [takeHold] = useState(() => (event: ReactPointerEvent, dragged: Dragged) => {
    if (event.button !== 0 || isForControl(event)) return
    const { currentTarget: source, clientX: x, clientY: y } = event
    setHold({ dragged, source, isMoving: false, x, y })
  })

  const move = useEffectEvent((event: PointerEvent) => setHold(hold && moveHold(hold, event)))
  const letGo = useEffectEvent((event: PointerEvent) => {
    const last = hold && moveHold(hold, event)
    setHold(null)
    if (!last?.isMoving) return
    swallowClick()
    onDrop(last.dragged, last)
  })
  const scroll = useEffectEvent(() => {
    if (drag && scrollAtEdge(drag.x, drag.y)) setHold({ ...drag }) // something else lies there now
  })

  const isHolding = hold !== null
  useEffect(() => {
    if (!isHolding) return
    const end = new AbortController()
    const options = { signal: end.signal }
    window.addEventListener('pointermove', (event) => move(event), options)
    window.addEventListener('pointerup', (event) => letGo(event), options)
    window.addEventListener('pointercancel', () => setHold(null), options)
    // The pointer selects no text meanwhile.
    window.addEventListener('selectstart', (event) => event.preventDefault(), options)
    const timer = setInterval(() => scroll(), 16)
    return () => {
      end.abort()
      clearInterval(timer)
    }
  }, [isHolding])

  const shown = drag && preview(drag.dragged)
  return (
    <TakeHoldContext value={takeHold}>
      {children}
      {drag && shown && <DragPreview at={drag} {...shown} />}
    </TakeHoldContext>
  )
}

interface DragPreviewProps {
  at: Point
  name: string
  icon?: Icon
}

function DragPreview({ at, name, icon: Icon }: DragPreviewProps) {
  return (
    <div
      style={{ left: at.x + 10, top: at.y + 10 }}
      className="pointer-events-none fixed z-50 flex max-w-60 items-center gap-2 rounded-row border border-line-2 bg-raised px-2.5 py-1.5 shadow-menu"
    >
      {Icon && <Icon aria-hidden className="text-text-2" />}
      <span dir="auto" className="truncate font-medium">
        {name}
      </span>
    </div>
  )
}

function moveHold<Dragged>(
  hold: Hold<Dragged>,
  { clientX: x, clientY: y }: PointerEvent,
): Hold<Dragged> {
  if (!hold.isMoving && Math.hypot(x - hold.x, y - hold.y) < DRAG_DISTANCE) return hold
  return { ...hold, isMoving: true, x, y }
}

/** Where a drag ends, or is given up, the pointer clicks on nothing. */
function swallowClick() {
  const swallow = (event: MouseEvent) => event.stopPropagation()
  window.addEventListener('click', swallow, { capture: true })
  setTimeout(() => window.removeEventListener('click', swallow, { capture: true }))
}
