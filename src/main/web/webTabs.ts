/** What the window asks of the back end for the pages of its web tabs. */

import {
  WEB_CLEAR_DATA_CHANNEL,
  WEB_FAVICON_CHANNEL,
  WEB_INSERT_TEXT_CHANNEL,
  WEB_OPEN_IN_BROWSER_CHANNEL,
} from '../../bridge/channels.ts'
import type { AppWindow } from '../../platform/window/appWindow.ts'
import type { BridgeHost } from '../../platform/window/bridgeHost.ts'
import type { Guest } from '../../platform/window/guest.ts'
import {
  MAX_FAVICON_BYTES,
  parseFaviconRequest,
  parseInsertTextRequest,
  parseOpenInBrowserRequest,
} from '../../shared/web/webTabs.ts'
import { appFetch, outsideFetch, readAnswer } from '../http.ts'
import { isLocalHost } from '../localNetwork.ts'
import { expectReloads } from './recordVisits.ts'
import { deleteAllWebHistory } from './webHistory.ts'

interface WebTabsPlace {
  bridge: BridgeHost
  getMainWindow(): Pick<AppWindow, 'webTab' | 'webTabs' | 'copyText' | 'clearWebData'> | null
  openLink(address: string): void
}

export function installWebTabs({ bridge, getMainWindow, openLink }: WebTabsPlace) {
  /** Popups get no texts and no orders. */
  const tab = (id: number): Guest | null => {
    const guest = getMainWindow()?.webTab(id)
    return guest && !guest.isPopup ? guest : null
  }

  bridge.handle(WEB_INSERT_TEXT_CHANNEL, async (request) => {
    const { webContentsId, text } = parseInsertTextRequest(request) ?? refuse()
    const page = tab(webContentsId)
    if (!page) throw new Error('That tab is closed.')
    // First of all, so that the person can paste it whatever follows.
    await getMainWindow()?.copyText(text)
    const takesText = await page.focusField().catch(() => false)
    if (takesText && !(await page.hasRoomFor(text.replaceAll('\r\n', '\n').length))) {
      return { inserted: false, isTooLong: true }
    }
    if (takesText) await page.paste()
    return { inserted: takesText }
  })

  bridge.handle(WEB_OPEN_IN_BROWSER_CHANNEL, (request) =>
    openLink(parseOpenInBrowserRequest(request) ?? refuse()),
  )

  bridge.handle(WEB_CLEAR_DATA_CHANNEL, async () => {
    const window = getMainWindow()
    if (!window) throw new Error('There is no window.')
    await window.clearWebData()
    expectReloads(window.webTabs())
    deleteAllWebHistory()
  })

  bridge.handle(WEB_FAVICON_CHANNEL, async (request) => {
    const wanted = parseFaviconRequest(request)
    const page = wanted && tab(wanted.webContentsId)
    return page ? fetchFavicon(page, wanted.url).catch(() => null) : null
  })
}

function refuse(): never {
  throw new Error('Invalid request.')
}

const IMAGE_TYPE = /^image\/[a-z0-9.+-]+$/
const ICON_LIMIT_MS = 5000
const MAX_REDIRECTS = 5

/**
 * The icon as a `data:` address; null when it isn't a small image. The browser could fetch it too,
 * but only whole: an endless one would fill its memory until it breaks.
 */
async function fetchFavicon(page: Guest, url: string): Promise<string | null> {
  const answer = await requestIcon(page, url)
  const { ok, headers: answered, body } = answer
  const type = answered.get('content-type')?.split(';')[0].trim().toLowerCase() ?? ''
  const declaredSize = Number(answered.get('content-length') ?? 0)
  if (!body || !ok || !IMAGE_TYPE.test(type) || declaredSize > MAX_FAVICON_BYTES) {
    await body?.cancel()
    return null
  }
  const icon = await readAnswer(answer, MAX_FAVICON_BYTES)
  return icon.length > 0 ? `data:${type};base64,${icon.toString('base64')}` : null
}

/**
 * Many devices of a home or an office act on any request. So a page from outside reaches none of them by
 * its icon, as the browser lets it reach none otherwise.
 */
async function requestIcon(page: Guest, url: string): Promise<Response> {
  const site = URL.parse(page.address())
  const isLocalPage = site !== null && isLocalHost(site.hostname)
  const request = isLocalPage ? appFetch : outsideFetch
  const signal = AbortSignal.timeout(ICON_LIMIT_MS)
  let address = url
  for (let redirects = 0; ; redirects++) {
    const headers = await page.requestHeaders(address)
    const answer = await request(address, { headers, signal, redirect: 'manual' })
    const next = answer.headers.get('location')
    if (answer.status < 300 || answer.status > 399 || !next || redirects === MAX_REDIRECTS) {
      return answer
    }
    await answer.body?.cancel()
    address = new URL(next, address).href
  }
}
