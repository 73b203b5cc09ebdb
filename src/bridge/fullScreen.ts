/** Full screen in the pages of web tabs. Travels as text: see `script.ts`. */

import { PAGE_FULL_SCREEN_CHANNEL } from './channels.ts'
import type { Line } from './line.ts'

/**
 * What a page shows in full screen fills the window until Escape. The browser grants a page inside
 * another one its full screen, and takes it back a moment later: so the element is laid over its
 * page, and the page over the window. The site hears only of the beginning and the end.
 */
export function fillWindowWithFullScreen({ tell }: Line) {
  let filling: { element: HTMLElement; style: string | null } | null = null
  let endedAt = Number.NEGATIVE_INFINITY

  function lay(element: HTMLElement) {
    if (element.popover !== null) return
    element.popover = 'manual'
    for (const [name, value] of Object.entries({
      width: '100%',
      height: '100%',
      'max-width': 'none',
      'max-height': 'none',
      margin: '0',
      border: '0',
      padding: '0',
      background: 'black',
    })) {
      element.style.setProperty(name, value, 'important')
    }
    element.showPopover()
  }
  function end() {
    if (!filling) return
    const { element, style } = filling
    filling = null
    element.popover = null
    if (style === null) element.removeAttribute('style')
    else element.setAttribute('style', style)
    tell(PAGE_FULL_SCREEN_CHANNEL, false)
    endedAt = performance.now()
    if (document.fullscreenElement) document.exitFullscreen()
    else element.dispatchEvent(new Event('fullscreenchange', { bubbles: true, composed: true }))
  }

  const follow = (event: Event) => {
    if (!event.isTrusted || !(event.target instanceof HTMLElement)) return
    const isGranted = document.fullscreenElement !== null
    // The browser may tell of the last time only now.
    if (!filling && !isGranted && performance.now() - endedAt < 500) return
    // For the site nothing is in full screen, so its button for the way back asks for it again.
    if (filling && isGranted) end()
    else {
      if (!filling) {
        filling = { element: event.target, style: event.target.getAttribute('style') }
        tell(PAGE_FULL_SCREEN_CHANNEL, true)
      }
      if (isGranted) return
      lay(filling.element)
    }
    event.stopImmediatePropagation()
  }
  const endByEscape = (event: KeyboardEvent) => {
    if (event.key !== 'Escape' || !filling) return
    event.preventDefault()
    event.stopImmediatePropagation()
    end()
  }
  window.addEventListener('fullscreenchange', follow, true)
  window.addEventListener('keydown', endByEscape, true)
}
