/** Follows the pages of web tabs and keeps them in the history. */

import type { Guest } from '../../platform/guest.ts'
import { isFeatureOn } from '../../shared/settings/features.ts'
import { WEB_HISTORY_OFF } from '../../shared/web/webTabs.ts'
import { errorKind, logDiagnosticsEvent } from '../log/log.ts'
import { getSettings } from '../storage/settings.ts'
import { recordWebVisit, setWebHistoryTitle } from './webHistory.ts'

type Tab = Pick<Guest, 'isPopup' | 'address' | 'title' | 'on'>

/** The address that each tab showed when the history was cleared, until it has loaded it again. */
const reloading = new WeakMap<Tab, string>()

/** The tabs are about to load their pages anew, and that is no visit. */
export function expectReloads(tabs: readonly Tab[]) {
  for (const tab of tabs) reloading.set(tab, tab.address())
}

export function recordVisits(tab: Tab) {
  // What a site opens to log in is no place to come back to.
  if (tab.isPopup) return
  /** The entry that stands for the page now shown. */
  let entry: { id: string; url: string } | null = null
  /** The address of the page that is being loaded. */
  let pending: string | null = null

  function record() {
    const url = tab.address()
    const id = recordVisit(url, tab.title())
    entry = id === null ? null : { id, url }
  }

  tab.on('navigated', () => {
    pending = tab.address()
  })
  tab.on('loaded', () => {
    if (tab.address() !== pending) return
    pending = null
    const cleared = reloading.get(tab)
    reloading.delete(tab)
    if (cleared === tab.address()) entry = null
    else record()
  })
  tab.on('moved', () => {
    if (tab.address() !== entry?.url) record()
  })
  tab.on('titled', () => {
    if (entry?.url !== tab.address()) return
    const { id } = entry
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
