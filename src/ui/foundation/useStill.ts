import { useEffect, useRef } from 'react'

const INPUT = [
  'beforeinput',
  'keydown',
  'paste',
  'cut',
  'drop',
  'pointerdown',
  'mousedown',
  'click',
] as const

/**
 * For the `ref` of an element that takes no input for a while, such as a form that is being
 * saved. Unlike disabled fields, those in it keep focus and caret.
 */
export function useStill<Holder extends HTMLElement>(isStill: boolean) {
  const holder = useRef<Holder>(null)
  useEffect(() => {
    const element = holder.current
    if (!isStill || !element) return
    const on = new AbortController()
    function swallow(event: Event) {
      if (event instanceof KeyboardEvent && event.key === 'Tab') return
      event.preventDefault()
      event.stopPropagation()
    }
    for (const type of INPUT) {
      element.addEventListener(type, swallow, { capture: true, signal: on.signal })
    }
    return () => on.abort()
  }, [isStill])
  return holder
}
