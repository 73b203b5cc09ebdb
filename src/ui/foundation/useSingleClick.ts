import { useEffect, useRef } from 'react'

/** The time in which a second click makes a double click of the first. */
const CLICK_VS_DBLCLICK_MS = 250

/** Lets a click wait until it can't be the first half of a double click any more. */
export function useSingleClick() {
  const timer = useRef<number>(undefined)
  const cancelClick = () => clearTimeout(timer.current)
  useEffect(() => () => clearTimeout(timer.current), [])
  return {
    /** Only the last click counts. */
    afterSingleClick(action: () => void) {
      cancelClick()
      timer.current = window.setTimeout(action, CLICK_VS_DBLCLICK_MS)
    },
    cancelClick,
  }
}
