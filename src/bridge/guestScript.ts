/**
 * The script that runs in the pages of web tabs, in a world that their own scripts can't see.
 * It travels as text: see `script.ts`.
 */

import { isWebTabUrl, MAX_WEB_URL_LENGTH, WEB_PROTOCOLS } from '../shared/web/webTabs.ts'
import { OPEN_LINK_CHANNEL, PAGE_INPUT_CHANNEL, PAGE_LOOKS_CHANNEL } from './channels.ts'
import { tellOfContextMenu, wordAt } from './contextMenu.ts'
import { fillWindowWithFullScreen } from './fullScreen.ts'
import { holdsTyped, LEAVE_QUESTION } from './leavingPage.ts'
import { type Line, openLine, unhurried } from './line.ts'
import { keepBrowserKeysQuiet, tellOfFocus } from './pageGuards.ts'
import { scriptOf } from './script.ts'

export function guestScript(): string {
  const functions = [
    watchGuest,
    openLine,
    unhurried,
    tellOfInput,
    fillWindowWithFullScreen,
    keepToWebPages,
    holdsTyped,
    isWebTabUrl,
    tellOfLooks,
    keepBrowserKeysQuiet,
    tellOfFocus,
    tellOfContextMenu,
    wordAt,
  ]
  return scriptOf(functions, 'watchGuest()', { MAX_WEB_URL_LENGTH, WEB_PROTOCOLS, LEAVE_QUESTION })
}

/** Runs in the frames inside the page too, since the person also works in those. */
function watchGuest() {
  const line = unhurried(openLine())
  tellOfInput(line)
  tellOfContextMenu(line)
  keepBrowserKeysQuiet(false)
  fillWindowWithFullScreen(line)
  if (window !== window.top) return
  keepToWebPages(line)
  tellOfFocus(line)
  tellOfLooks(line)
}

/** A click or a key press, which lets a page open a window, or a turn of the wheel. */
function tellOfInput({ tell }: Line) {
  let lastTurn = 0
  for (const type of ['pointerdown', 'keydown', 'wheel'] as const) {
    const note = (event: Event) => {
      const isTurn = event.type === 'wheel'
      // Pages can make up events; and a wheel sends a hundred a second.
      if (!event.isTrusted || (isTurn && event.timeStamp - lastTurn < 1000)) return
      if (isTurn) lastTurn = event.timeStamp
      tell(PAGE_INPUT_CHANNEL, !isTurn)
    }
    window.addEventListener(type, note, { capture: true, passive: true })
  }
}

/** A page may lead only to other web pages. What else it links to is for the back end to judge. */
function keepToWebPages({ tell }: Line) {
  navigation.addEventListener('navigate', (event) => {
    const { url, sameDocument } = event.destination
    if (event.downloadRequest !== null || sameDocument) return
    if (url !== 'about:blank' && !isWebTabUrl(url)) {
      event.preventDefault()
      tell(OPEN_LINK_CHANNEL, url)
    } else if (event.cancelable && holdsTyped() && !confirm(LEAVE_QUESTION)) event.preventDefault()
  })
}

/** However long or restless its title is, a page must not keep the window busy. */
function tellOfLooks({ tell }: Line) {
  let told = '["",""]' // as an empty page has it
  let isWaiting = false
  const tellIfChanged = () => {
    isWaiting = false
    const link = document.querySelector<HTMLLinkElement>('link[rel~="icon" i]')
    const address = link?.href || URL.parse('/favicon.ico', location.href)?.href
    const icon = isWebTabUrl(address) ? address : ''
    const title = document.title.slice(0, 1000)
    const looks = JSON.stringify([title, icon])
    if (looks === told) return
    told = looks
    tell(PAGE_LOOKS_CHANNEL, title, icon)
  }
  const tellSoon = () => {
    if (!isWaiting) setTimeout(tellIfChanged, 200)
    isWaiting = true
  }
  const watch = () => {
    tellIfChanged()
    new MutationObserver(tellSoon).observe(document.head, {
      subtree: true,
      childList: true,
      characterData: true,
      attributes: true,
    })
  }
  if (document.readyState === 'loading') document.addEventListener('DOMContentLoaded', watch)
  else watch()
}
