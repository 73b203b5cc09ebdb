import { type KeyboardEvent, type PointerEvent, useState } from 'react'

const MIN_HEIGHT = 160
const KEY_STEPS: Partial<Record<string, number>> = { ArrowUp: 24, ArrowDown: -24 }

/** Lets the person move the upper edge of a dock. The two handlers belong to a handle in the dock. */
export function useDockResize() {
  /** Null until it is changed for the first time. */
  const [height, setHeight] = useState<number | null>(null)

  const resize = (wanted: number) => setHeight(Math.max(MIN_HEIGHT, wanted))

  function startResize(press: PointerEvent<HTMLElement>) {
    press.preventDefault()
    const handle = press.currentTarget
    const dock = handle.parentElement!
    const startHeight = dock.offsetHeight
    handle.onpointermove = ({ clientY }) => resize(startHeight + press.clientY - clientY)
    handle.onlostpointercapture = () => {
      handle.onpointermove = null
    }
    // The handle hears the pointer everywhere now, and keeps its shape for it.
    handle.setPointerCapture(press.pointerId)
  }

  function resizeByKey(event: KeyboardEvent<HTMLElement>) {
    const step = KEY_STEPS[event.key]
    if (!step) return
    event.preventDefault()
    const dock = event.currentTarget.parentElement!
    resize(dock.offsetHeight + step)
  }
  return { height, startResize, resizeByKey }
}
