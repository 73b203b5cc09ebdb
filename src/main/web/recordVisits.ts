/** Follows the pages of web tabs and keeps them in the history. */

import type { Guest } from '../../platform/window/guest.ts'
import { isFeatureOn } from '../../shared/settings/features.ts'
import { WEB_HISTORY_OFF } from '../../shared/web/webTabs.ts'
import { errorKind, logDiagnosticsEvent } from '../log/log.ts'
import { getSettings } from '../storage/settings.ts'
import { recordWebVisit, setWebHistoryTitle } from './webHistory.ts'

type Tab = Pick<Guest, 'isPopup' | 'restored' | 'address' | 'title' | 'on'>

/**
 * The address that each tab showed when the history was cleared or the application closed, until
 * it has loaded it again.
 */
const reloading = new WeakMap<Tab, string>()

/** Some pages change their title for ever, and each save may have a long import begin anew. */
const MOST_TITLES = 10

/** The tabs are about to load their pages anew, and that is no visit. */
export function expectReloads(tabs: readonly Tab[]) {
  for (const tab of tabs) reloading.set(tab, tab.address())
}

export function recordVisits(tab: Tab) {
  // What a site opens to log in is no place to come back to.
  if (tab.isPopup) return
  if (tab.restored) reloading.set(tab, tab.restored)
  /** The page now shown, with the entry that stands for it, if it has one. */
  let entry: { id: string | null; url: string; titles: number } | null = null
  /** The address of the page that is being loaded. */
  let pending: string | null = null

  function record() {
    const url = tab.address()
    reloading.delete(tab)
    entry = { id: recordVisit(url, tab.title()), url, titles: 0 }
  }

  tab.on('navigated', () => {
    pending = tab.address()
  })
  tab.on('loaded', () => {
    if (tab.address() !== pending) return
    pending = null
    const url = tab.address()
    if (reloading.get(tab) !== url) return record()
    reloading.delete(tab)
    entry = { id: null, url, titles: 0 }
  })
  tab.on('moved', () => {
    // Many pages write their own address anew while they load.
    if (tab.address() !== (reloading.get(tab) ?? entry?.url)) record()
  })
  tab.on('titled', () => {
    const id = entry?.url === tab.address() ? entry.id : null
    if (!entry || id === null || entry.titles === MOST_TITLES) return
    entry.titles += 1
    quietly(() => setWebHistoryTitle(id, tab.title()))
  })
}

/** Gives the id of the entry; null where none is kept. */
function recordVisit(url: string, title: string): string | null {
  return quietly(() => {
    const { features, webHistoryDays } = getSettings()
    const isKept = isFeatureOn(features, 'webTabs') && webHistoryDays !== WEB_HISTORY_OFF
    return isKept ? recordWebVisit(url, title) : null
  })
}

/** The page goes on, whatever becomes of its entry. */
function quietly<Result>(work: () => Result): Result | null {
  try {
    return work()
  } catch (error) {
    const kind = errorKind(error)
    logDiagnosticsEvent('warn', 'app', `A page is missing in the history of web tabs: ${kind}`)
    return null
  }
}
