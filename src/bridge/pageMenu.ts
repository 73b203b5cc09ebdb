/**
 * Draws the menus that the back end makes, above everything else in the window. They take the
 * colours of the interface but none of its focus: "Paste" must still know where. Travels as text:
 * see `script.ts`.
 */

import { MENU_CHOICE_CHANNEL, SHOW_MENU_CHANNEL } from './channels.ts'
import type { Line } from './line.ts'

export interface ShownMenu {
  x: number
  y: number
  /** The web tab whose corner x and y count from; without one, the window's. */
  webContentsId?: number
  entries: ({ label: string; enabled: boolean } | 'separator')[]
}

export function drawMenus({ tell, listen }: Line) {
  let close = () => {}
  listen(SHOW_MENU_CHANNEL, (value) => {
    close()
    const menu = value as ShownMenu
    close = drawMenu(menu, (index) => tell(MENU_CHOICE_CHANNEL, index))
  })
}

/** `choose` gets null when the menu is closed without a choice. */
export function drawMenu(menu: ShownMenu, choose: (index: number | null) => void): () => void {
  // Covers the window, so that a click beside the menu only closes it.
  const cover = document.createElement('div')
  cover.popover = 'manual'
  const root = cover.attachShadow({ mode: 'open' })
  const styles = new CSSStyleSheet()
  styles.replaceSync(`
    :host { all: initial; position: fixed; inset: 0; width: 100vw; height: 100vh; }
    [role=menu] {
      position: absolute; box-sizing: border-box; min-width: 180px; padding: 4px;
      border-radius: 9px; border: 1px solid var(--color-line, #cdd4d0);
      background: var(--color-raised, Canvas); color: var(--color-text, CanvasText);
      box-shadow: 0 12px 28px -8px var(--color-menu-shadow, rgb(0 0 0 / 20%));
      font: 13px/20px var(--font-sans, system-ui); user-select: none; cursor: default;
    }
    [role=menuitem] { padding: 4px 10px; border-radius: 6px; white-space: nowrap; }
    [role=menuitem][aria-disabled=true] { opacity: 0.5; }
    [role=menuitem].current { background: var(--color-press, Highlight); }
    hr { margin: 4px 0; border: 0; border-top: 1px solid var(--color-line, #cdd4d0); }
  `)
  root.adoptedStyleSheets = [styles]

  const list = document.createElement('div')
  list.role = 'menu'
  const items = new Map<HTMLElement, number>()
  for (const [index, entry] of menu.entries.entries()) {
    const element = document.createElement(entry === 'separator' ? 'hr' : 'div')
    if (entry !== 'separator') {
      element.role = 'menuitem'
      element.textContent = entry.label
      element.ariaDisabled = String(!entry.enabled)
      if (entry.enabled) items.set(element, index)
    }
    list.append(element)
  }
  root.append(list)

  let current: HTMLElement | undefined
  const mark = (item: HTMLElement | undefined) => {
    current?.classList.remove('current')
    current = item
    current?.classList.add('current')
  }
  const frame = document.querySelector<HTMLElement>(
    `controlledframe[data-web-contents="${menu.webContentsId}"]`,
  )
  const end = (index: number | null) => {
    if (!cover.isConnected) return
    window.removeEventListener('keydown', onKey, true)
    window.removeEventListener('blur', close)
    document.removeEventListener('focusin', giveWay)
    cover.remove()
    frame?.focus()
    choose(index)
  }
  const close = () => end(null)
  // What takes the focus meanwhile, as the lock does, comes before the menu.
  const giveWay = (event: FocusEvent) => {
    if (event.target !== cover) close()
  }
  const pick = (item: HTMLElement | undefined) => {
    const index = item && items.get(item)
    if (index !== undefined) end(index)
  }
  const onKey = (event: KeyboardEvent) => {
    event.preventDefault()
    event.stopImmediatePropagation()
    const all = [...items.keys()]
    const at = current ? all.indexOf(current) : -1
    if (event.key === 'ArrowDown') mark(all[(at + 1) % all.length])
    else if (event.key === 'ArrowUp') mark(all.at(at <= 0 ? -1 : at - 1))
    else if (event.key === 'Enter' || event.key === ' ') pick(current)
    else if (event.key === 'Escape' || event.key === 'Tab') close()
  }

  list.addEventListener('pointermove', (event) => {
    const item = (event.target as Element).closest<HTMLElement>('[role=menuitem]')
    mark(item && items.has(item) ? item : undefined)
  })
  list.addEventListener('pointerup', () => pick(current))
  for (const type of ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click', 'contextmenu']) {
    cover.addEventListener(type, (event) => {
      // Neither the focus nor an open dialog of the page may notice.
      event.preventDefault()
      event.stopPropagation()
      if (type === 'pointerdown' && event.composedPath()[0] === cover) close()
    })
  }

  document.documentElement.append(cover)
  cover.showPopover()
  if (frame) {
    // While a web tab has the focus, keys never reach this page.
    cover.tabIndex = -1
    cover.focus()
  }
  window.addEventListener('keydown', onKey, true)
  window.addEventListener('blur', close)
  document.addEventListener('focusin', giveWay)

  const corner = frame?.getBoundingClientRect() ?? { left: 0, top: 0 }
  const { offsetWidth, offsetHeight } = list
  list.style.left = `${Math.max(0, Math.min(corner.left + menu.x, innerWidth - offsetWidth - 4))}px`
  list.style.top = `${Math.max(0, Math.min(corner.top + menu.y, innerHeight - offsetHeight - 4))}px`
  return close
}
