import type { EditorView } from '@tiptap/pm/view'

const EACH_MS = 50

/**
 * The editor selects in place of the browser, but only where the mouse is over its text. With the mouse
 * beyond the box, the text scrolls on, and is selected up to the edge.
 */
export function selectToEdge({ dom }: EditorView) {
  const held = new AbortController()
  let mouse: MouseEvent | null = null
  const timer = setInterval(select, EACH_MS)

  function select() {
    if (!mouse || dom.contains(mouse.target as Node)) return
    const { left, right, top, bottom } = dom.getBoundingClientRect()
    const clientX = Math.min(Math.max(mouse.clientX, left + 1), right - 1)
    const clientY = Math.min(Math.max(mouse.clientY, top + 1), bottom - 1)
    document.dispatchEvent(new MouseEvent('mousemove', { clientX, clientY, buttons: 1 }))
  }
  function follow(event: PointerEvent) {
    mouse = event
    if (event.buttons === 1) return select()
    clearInterval(timer)
    held.abort()
  }
  for (const type of ['pointermove', 'pointerup', 'pointercancel'] as const) {
    addEventListener(type, follow, { capture: true, signal: held.signal })
  }
}
