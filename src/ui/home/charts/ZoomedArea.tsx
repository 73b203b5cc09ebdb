import { type ReactNode, useLayoutEffect, useRef, useState } from 'react'
import { cn } from '../../foundation/controls/cn.ts'
import { useLatestCallback } from '../../foundation/useLatestCallback.ts'

interface ZoomedAreaProps {
  /** How many times as wide and high as the area its drawing is. */
  zoom: number
  /** Ctrl with the wheel: 1 or -1 step. */
  onZoom: (direction: 1 | -1) => void
  /** Draws to this size, in pixels. */
  children: (size: { width: number; height: number }) => ReactNode
}

/** Fills the rest of a card with a drawing, which can be larger than its area. */
export function ZoomedArea({ zoom, onZoom, children }: ZoomedAreaProps) {
  const area = useRef<HTMLDivElement>(null)
  const [size, setSize] = useState({ width: 0, height: 0 })
  const answerWheel = useLatestCallback((event: WheelEvent) => {
    if (!event.ctrlKey && !event.metaKey) return
    event.preventDefault()
    onZoom(event.deltaY < 0 ? 1 : -1)
  })

  useLayoutEffect(() => {
    const element = area.current!
    const measure = () => setSize({ width: element.clientWidth, height: element.clientHeight })
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(element)
    // React's own listener could not keep the page from zooming.
    element.addEventListener('wheel', answerWheel, { passive: false })
    return () => {
      observer.disconnect()
      element.removeEventListener('wheel', answerWheel)
    }
  }, [answerWheel])

  return (
    <div
      ref={area}
      className={cn('min-h-0 flex-1', zoom > 1 ? 'overflow-auto' : 'overflow-hidden')}
    >
      {size.width > 0 && children({ width: size.width * zoom, height: size.height * zoom })}
    </div>
  )
}
