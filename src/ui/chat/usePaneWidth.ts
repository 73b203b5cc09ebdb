import { useLayoutEffect, useRef, useState } from 'react'

/** The width of an element in whole pixels; 0 until it is measured. */
export function usePaneWidth() {
  const area = useRef<HTMLDivElement>(null)
  const [width, setWidth] = useState(0)
  useLayoutEffect(() => {
    const element = area.current
    if (!element) return
    const measure = () => {
      // A screen out of sight keeps its last width.
      if (element.clientWidth > 0) setWidth(Math.round(element.clientWidth))
    }
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(element)
    return () => observer.disconnect()
  }, [])
  return { area, width }
}
