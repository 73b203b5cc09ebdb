import { type PointerEvent, useState } from 'react'

const MIN_HEIGHT = 160
const MAX_FRACTION = 0.5

/**
 * Lets the person drag the upper edge of a dock. `startResize` belongs to a handle in the dock,
 * and the dock stands directly in the pane that bounds it.
 */
export function useDockResize() {
  /** Null until the first drag. */
  const [height, setHeight] = useState<number | null>(null)

  function startResize(press: PointerEvent<HTMLElement>) {
    press.preventDefault()
    const handle = press.currentTarget
    const dock = handle.parentElement!
    const startHeight = dock.offsetHeight
    const maxHeight = dock.parentElement!.offsetHeight * MAX_FRACTION
    handle.onpointermove = ({ clientY }) => {
      const dragged = startHeight + press.clientY - clientY
      // In a low pane the upper bound wins.
      setHeight(Math.min(maxHeight, Math.max(MIN_HEIGHT, dragged)))
    }
    handle.onlostpointercapture = () => {
      handle.onpointermove = null
    }
    // The handle hears the pointer everywhere now, and keeps its shape for it.
    handle.setPointerCapture(press.pointerId)
  }
  return { height, startResize }
}
