/**
 * The pages inside the window: web tabs, and the popups that their pages open. Each one gets our
 * script before it shows anything of a site; it never gets the bridge or the interface's token.
 */

import type { Protocol } from 'devtools-protocol'
import {
  FOCUS_CHANNEL,
  OPEN_LINK_CHANNEL,
  PAGE_FULL_SCREEN_CHANNEL,
  PAGE_LOOKS_CHANNEL,
  WEB_INPUT_CHANNEL,
  WEB_LOOKS_CHANNEL,
} from '../../bridge/channels.ts'
import { guestScript } from '../../bridge/guestScript.ts'
import type { WebPageLooks } from '../../bridge/types.ts'
import { connectScript, type Push } from './bridgeHost.ts'
import { type Guest, WebGuest } from './guest.ts'
import { GUEST_WORLD, watchInput } from './guestInput.ts'
import type { ContextMenuParams, ContextMenus, Menu } from './menus.ts'
import { limitQuestions } from './pageQuestions.ts'
import type { Connection } from './protocol.ts'

interface WebTabSettings {
  webContextMenu?(guest: Guest, params: ContextMenuParams): Menu
  openLink(address: string): void
  onWebTab?(guest: Guest): void
}

interface WebTabsPlace {
  connection: Connection
  settings: WebTabSettings
  pushToWindow: Push
  evaluateInWindow(expression: string): Promise<unknown>
  menus: ContextMenus
  onFocus(focused: boolean): void
}

/** The window is told of input in each of its web pages once in this time. */
const INPUT_NEWS_MS = 1000

export class WebTabs {
  readonly #place: WebTabsPlace
  /** Windows that pages asked for, the oldest first, until they are taken over. */
  #newWindows: Protocol.Target.TargetInfo[] = []
  readonly #guests = new Map<number, WebGuest>()
  #lastId = 0

  constructor(place: WebTabsPlace) {
    this.#place = place
    const { browser } = place.connection
    browser.on('Target.targetCreated', ({ targetInfo }) => {
      if (targetInfo.openerId) this.#newWindows.push(targetInfo)
    })
    browser.on('Target.targetDestroyed', ({ targetId }) => {
      this.#newWindows = this.#newWindows.filter((target) => target.targetId !== targetId)
      const guest = this.guests().find((guest) => guest.targetId === targetId)
      if (!guest) return
      this.#guests.delete(guest.id)
      guest.noteClosed()
    })
  }

  guests(): WebGuest[] {
    return [...this.#guests.values()]
  }

  guest(id: number): Guest | null {
    return this.#guests.get(id) ?? null
  }

  /** Takes over a web tab while it still shows the empty page `about:blank#name`. */
  async attach(name: string, restored?: string): Promise<number> {
    const { targetId } = await this.#place.connection.findTarget(
      ({ type, url }) => type === 'webview' && url === `about:blank#${name}`,
    )
    return this.#takeOver(targetId, false, restored)
  }

  /**
   * Takes over the oldest new window of a guest that nobody has taken over yet; null when the
   * page asked for it of its own accord, and must not get it. One that a click with Ctrl, Shift or the
   * middle button asks for belongs to no page: that is 0.
   */
  async attachPopup(openerId: number): Promise<number | null> {
    const opener = this.#guests.get(openerId)
    const popup = this.#newWindows.find((target) => target.openerId === opener?.targetId)
    if (!opener) throw new Error('That window is closed.')
    if (popup) this.#newWindows.splice(this.#newWindows.indexOf(popup), 1)
    if (!opener.takePress()) return null
    return popup ? this.#takeOver(popup.targetId, true) : 0
  }

  async #takeOver(targetId: string, isPopup: boolean, restored = ''): Promise<number> {
    const { connection, settings, menus, pushToWindow, evaluateInWindow, onFocus } = this.#place
    const id = ++this.#lastId
    const session = await connection.attach(targetId)
    const guest = new WebGuest({ id, targetId, isPopup, restored, session, evaluateInWindow })
    this.#guests.set(id, guest)
    const allowQuestions = limitQuestions(connection, session)
    let lastNews = Number.NEGATIVE_INFINITY
    watchInput(connection, session, targetId, {
      onInput(isPress, frame) {
        if (isPress) {
          guest.notePress(frame)
          allowQuestions()
        }
        if (performance.now() - lastNews < INPUT_NEWS_MS) return
        lastNews = performance.now()
        pushToWindow(WEB_INPUT_CHANNEL, id)
      },
      onRightClick(place, frame) {
        // A page could make up clicks, and with one menu after another hold the whole window.
        if (!guest.takePress()) return
        guest.noteRightClick(frame)
        const build = (params: ContextMenuParams) => settings.webContextMenu?.(guest, params) ?? []
        menus.open(place, build, guest).catch(console.error)
      },
    })

    const answers: Record<string, (...args: never[]) => unknown> = {
      [OPEN_LINK_CHANNEL]: (address: string) => {
        if (guest.takePress()) settings.openLink(address)
      },
      [FOCUS_CHANNEL]: (focused: boolean) => onFocus(focused),
      [PAGE_FULL_SCREEN_CHANNEL]: (fills: unknown) => guest.fillWindow(fills === true),
      [PAGE_LOOKS_CHANNEL]: (title: string, icon: string) => {
        guest.noteTitle(title)
        const looks: WebPageLooks = { webContentsId: id, title, icon }
        pushToWindow(WEB_LOOKS_CHANNEL, looks)
      },
    }
    const { ready } = connectScript({
      session,
      frameId: targetId,
      script: guestScript(),
      world: GUEST_WORLD,
      async answer(channel, args) {
        return answers[channel]?.(...(args as never[]))
      },
    })
    guest.follow()
    // A window that a page asked for takes its orders only once it is shown.
    if (isPopup) ready.catch(() => {})
    else await ready
    settings.onWebTab?.(guest)
    return id
  }
}
