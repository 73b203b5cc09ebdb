/** The open web tabs beside the chat, and how they are remembered until the next start. */
import { cutText } from '../../../shared/cutText.ts'
import { isPlainObject } from '../../../shared/isPlainObject.ts'
import { parseJson } from '../../../shared/json/parseJson.ts'
import { hostLabel, isWebTabUrl, MAX_BOOKMARK_TITLE_LENGTH } from '../../../shared/web/webTabs.ts'

export interface WebTab {
  id: string
  /** Empty: a new tab, which shows its start page. */
  url: string
  /** Empty until the page has one. */
  title: string
  /** As a `data:` address; never stored. */
  favicon?: string | null
  /** Its page was open before, and is only loaded again. */
  isRestored?: boolean
}

export interface WebTabsState {
  tabs: readonly WebTab[]
  /** Of a web tab, or `CHAT_TAB_ID`. */
  activeId: string
}

/** The chat itself: the first tab, which stays. */
export const CHAT_TAB_ID = 'chat'
export const MAX_WEB_TABS = 50
const MAX_ID_LENGTH = 100

export function readTabs(stored: string | null): WebTabsState {
  const value = parseJson(stored ?? '')
  const { tabs, activeId } = isPlainObject(value) ? value : {}
  const kept = new Map<string, WebTab>()
  for (const tab of Array.isArray(tabs) ? tabs : []) {
    if (kept.size === MAX_WEB_TABS) break
    if (!isPlainObject(tab) || typeof tab.id !== 'string') continue
    const { id } = tab
    if (id === '' || id.length > MAX_ID_LENGTH || id === CHAT_TAB_ID || kept.has(id)) continue
    const title = typeof tab.title === 'string' ? tab.title : ''
    const url = isWebTabUrl(tab.url) ? tab.url : ''
    const shownTitle = cutText(title, MAX_BOOKMARK_TITLE_LENGTH)
    kept.set(id, { id, url, title: shownTitle, isRestored: true })
  }
  const isKept = typeof activeId === 'string' && kept.has(activeId)
  return { tabs: [...kept.values()], activeId: isKept ? activeId : CHAT_TAB_ID }
}

export function writeTabs({ tabs, activeId }: WebTabsState): string {
  return JSON.stringify({ tabs: tabs.map(({ id, url, title }) => ({ id, url, title })), activeId })
}

/**
 * Right after the tab that it is opened from, or after all others when that is the chat. It comes
 * to the front, unless a page out of sight has opened it.
 */
export function openTab(state: WebTabsState, url: string, openerId = state.activeId): WebTabsState {
  if (state.tabs.length >= MAX_WEB_TABS) return state
  const id = `tab-${crypto.randomUUID()}`
  const opener = state.tabs.findIndex((tab) => tab.id === openerId)
  const place = opener === -1 ? state.tabs.length : opener + 1
  const tabs = state.tabs.toSpliced(place, 0, { id, url, title: '' })
  return { tabs, activeId: openerId === state.activeId ? id : state.activeId }
}

/** The tab that moves into the place of the active one becomes active, or else the one before. */
export function closeTab(state: WebTabsState, id: string): WebTabsState {
  const place = state.tabs.findIndex((tab) => tab.id === id)
  if (place === -1) return state
  const tabs = state.tabs.toSpliced(place, 1)
  const next = tabs[place] ?? tabs[place - 1]
  return { tabs, activeId: id === state.activeId ? (next?.id ?? CHAT_TAB_ID) : state.activeId }
}

export function updateTab(
  state: WebTabsState,
  id: string,
  patch: Partial<Omit<WebTab, 'id'>>,
): WebTabsState {
  const tab = state.tabs.find((it) => it.id === id)
  const names = Object.keys(patch) as (keyof typeof patch)[]
  if (!tab || names.every((name) => tab[name] === patch[name])) return state
  return { ...state, tabs: state.tabs.map((it) => (it === tab ? { ...tab, ...patch } : it)) }
}

export function webTabLabel({ title, url }: Pick<WebTab, 'title' | 'url'>): string {
  return title.trim() || hostLabel(url) || 'New tab'
}
