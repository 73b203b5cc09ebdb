/** What keeps the interface's page in its window. Travels as text: see `script.ts`. */

import { FOCUS_CHANNEL, OPEN_LINK_CHANNEL } from './channels.ts'
import type { Line } from './line.ts'

/** Whatever would lead away from the page goes to the back end, which may open it outside. */
export function sendLinksOutside({ tell }: Line) {
  const leavesPage = (address: string) => {
    const target = URL.parse(address, document.baseURI)
    return (['protocol', 'host', 'pathname'] as const).some(
      (part) => target?.[part] !== location[part],
    )
  }
  const openOutside = (address: string) => {
    tell(OPEN_LINK_CHANNEL, URL.parse(address, document.baseURI)?.href ?? address)
  }

  navigation.addEventListener('navigate', (event) => {
    if (event.downloadRequest !== null || !leavesPage(event.destination.url)) return
    event.preventDefault()
    openOutside(event.destination.url)
  })

  const followLink = (event: MouseEvent) => {
    const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement)
    if (event.defaultPrevented || !link?.href || link.hasAttribute('download')) return
    const opensWindow =
      event.type === 'auxclick' ||
      event.ctrlKey ||
      event.metaKey ||
      event.shiftKey ||
      !['', '_self', '_top', '_parent'].includes(link.target)
    if (!opensWindow) return
    event.preventDefault()
    openOutside(link.href)
  }
  window.addEventListener('click', followLink)
  window.addEventListener('auxclick', (event) => {
    if (event.button === 1) followLink(event)
  })
  window.open = (address) => {
    openOutside(String(address ?? ''))
    return null
  }
}

/** The browser's own shortcuts would open its windows, its developer tools or its print dialog. */
export function keepBrowserKeysQuiet(developerTools: boolean) {
  // The browser knows them on every keyboard, by their place where the letter is no Latin one.
  const is = (keys: RegExp, { key, code }: KeyboardEvent) =>
    keys.test(key) || (!/^[a-z0-9]$/i.test(key) && keys.test(code.replace(/^Key|^Digit/, '')))
  // "AltGr" counts as Ctrl and Alt together, and types letters.
  const isToolKey = (event: KeyboardEvent) =>
    event.key === 'F12' ||
    (is(/^[cij]$/i, event) && (event.altKey ? event.metaKey : event.ctrlKey && event.shiftKey))
  const isBrowserKey = (event: KeyboardEvent) =>
    /^F([1-9]|1[01])$/.test(event.key) ||
    // Meant for a web tab, it would close the window. On a Mac, Command+W is there to do that.
    (event.ctrlKey && !event.altKey && is(/^w$/i, event)) ||
    ((event.ctrlKey || event.metaKey) && !event.altKey && is(/^[deghjklnoprstu1-9]$/i, event))

  const keepQuiet = (isTheirs: (event: KeyboardEvent) => boolean) => (event: KeyboardEvent) => {
    if (isTheirs(event)) event.preventDefault()
  }
  if (!developerTools) window.addEventListener('keydown', keepQuiet(isToolKey), true)
  // Last of all, since an editor leaves alone what somebody has dealt with before it.
  const isOther = (event: KeyboardEvent) => isBrowserKey(event) && !isToolKey(event)
  window.addEventListener('keydown', keepQuiet(isOther))
}

export function tellOfFocus({ tell }: Line) {
  window.addEventListener('focus', () => tell(FOCUS_CHANNEL, true))
  window.addEventListener('blur', () => tell(FOCUS_CHANNEL, false))
  if (document.hasFocus()) tell(FOCUS_CHANNEL, true)
}
