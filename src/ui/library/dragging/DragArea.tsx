import { Folder as FolderIcon } from 'lucide-react'
import {
  createContext,
  type ReactNode,
  type PointerEvent as ReactPointerEvent,
  use,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import type { Folder } from '../../../shared/items.ts'
import { isForControl } from '../../foundation/controls/isForControl.ts'
import { useOpenLayer } from '../../foundation/controls/layers.ts'
import type { ArtifactEntry } from '../entries/entries.ts'
import { getEntryIcon } from '../entries/itemIcons.ts'
import { type DropPlace, findDropTarget, placeOf } from './dropTarget.ts'
import { scrollAtEdge } from './scrollAtEdge.ts'

/** A press that ends before the pointer has gone this far is a click. */
const DRAG_DISTANCE = 4

export type Dragged = { type: 'item'; entry: ArtifactEntry } | { type: 'folder'; folder: Folder }

/** What the pointer has taken hold of, and where the pointer is. */
interface Hold {
  dragged: Dragged
  source: Element
  isMoving: boolean
  x: number
  y: number
}

type TakeHold = (event: ReactPointerEvent, dragged: Dragged) => void
const TakeHoldContext = createContext<TakeHold>(() => {})

/**
 * For the `onPointerDown` of what can be dragged, which then has `data-dragging`. The controls
 * in it don't drag it.
 */
export function useTakeHold(): TakeHold {
  return use(TakeHoldContext)
}

interface DragAreaProps {
  onDrop: (dragged: Dragged, place: DropPlace) => void
  children: ReactNode
}

/** Within it, things can be dragged onto what `dropTarget` marks. */
export function DragArea({ onDrop, children }: DragAreaProps) {
  const root = useRef<HTMLDivElement>(null)
  const [hold, setHold] = useState<Hold | null>(null)
  const drag = hold?.isMoving ? hold : null
  useOpenLayer(drag !== null, () => {
    setHold(null)
    window.addEventListener('pointerup', swallowClick, { once: true })
  })

  // The marks are set by hand: to draw hundreds of rows again would make the drag stutter.
  useLayoutEffect(() => {
    if (!drag) return
    const target = findDropTarget(root.current, drag)
    drag.source.setAttribute('data-dragging', '')
    target?.setAttribute('data-drop-over', '')
    return () => {
      drag.source.removeAttribute('data-dragging')
      target?.removeAttribute('data-drop-over')
    }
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
    const target = findDropTarget(root.current, last)
    if (target) onDrop(last.dragged, placeOf(target))
  })
  const scroll = useEffectEvent(() => {
    if (drag && scrollAtEdge(drag)) setHold({ ...drag }) // something else lies there now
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

  return (
    <TakeHoldContext value={takeHold}>
      <div ref={root} className="contents">
        {children}
      </div>
      {drag && <DragPreview {...drag} />}
    </TakeHoldContext>
  )
}

function DragPreview({ dragged, x, y }: Hold) {
  const isItem = dragged.type === 'item'
  const Icon = isItem ? getEntryIcon(dragged.entry) : FolderIcon
  return (
    <div
      style={{ left: x + 10, top: y + 10 }}
      className="pointer-events-none fixed z-50 flex max-w-60 items-center gap-2 rounded-row border border-line-2 bg-raised px-2.5 py-1.5 shadow-menu"
    >
      <Icon aria-hidden className="text-text-2" />
      <span className="truncate font-medium">
        {isItem ? dragged.entry.name : dragged.folder.name}
      </span>
    </div>
  )
}

function moveHold(hold: Hold, { clientX: x, clientY: y }: PointerEvent): Hold {
  if (!hold.isMoving && Math.hypot(x - hold.x, y - hold.y) < DRAG_DISTANCE) return hold
  return { ...hold, isMoving: true, x, y }
}

/** Where a drag ends, or is given up, the pointer clicks on nothing. */
function swallowClick() {
  const swallow = (event: MouseEvent) => event.stopPropagation()
  window.addEventListener('click', swallow, { capture: true })
  setTimeout(() => window.removeEventListener('click', swallow, { capture: true }))
}
