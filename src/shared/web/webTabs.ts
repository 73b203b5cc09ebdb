/**
 * Rules of the web tabs: which addresses a tab may show, what its pages may ask for,
 * the bookmarks and the history. Web pages are outsiders: all they send is read here.
 */
import { cutText } from '../cutText.ts'
import { isPlainObject } from '../isPlainObject.ts'
import { joinFields, normalizeQuery } from '../text/search.ts'

export type WebBookmark = { id: string; title: string; url: string }
export type WebHistoryEntry = { id: string; url: string; title: string; visitedAt: string }
/** Newest first. */
export type WebHistoryPage = { entries: WebHistoryEntry[]; hasMore: boolean }

/** The web tabs' own cookies, site storage and cache, apart from the application window's. */
export const WEB_PARTITION = 'persist:web'

const MAX_INSERT_TEXT_LENGTH = 1_000_000
export const MAX_FAVICON_BYTES = 256 * 1024
export const MAX_WEB_URL_LENGTH = 8192
export const WEB_PROTOCOLS: readonly string[] = ['http:', 'https:']
const ALLOWED_WEB_PERMISSIONS: readonly string[] = ['clipboard-sanitized-write', 'fullscreen']

export const MAX_WEB_BOOKMARKS = 200
/** Also the longest tab title that is kept. */
export const MAX_BOOKMARK_TITLE_LENGTH = 200
export const MAX_BOOKMARK_ID_LENGTH = 200

export const WEB_HISTORY_OFF = 0
export const WEB_HISTORY_MIN_DAYS = 1
export const WEB_HISTORY_MAX_DAYS = 365
export const WEB_HISTORY_DEFAULT_DAYS = 30
const WEB_HISTORY_REPEAT_MS = 60_000
export const WEB_HISTORY_PAGE_SIZE = 100
export const WEB_HISTORY_MAX_PAGE_SIZE = 500
export const MAX_WEB_HISTORY_QUERY_LENGTH = 500
const MAX_WEB_HISTORY_TITLE_LENGTH = 500

const DAY_MS = 24 * 60 * 60 * 1000

const DEFAULT_WEB_BOOKMARKS: readonly WebBookmark[] = [
  { id: 'default-claude', title: 'Claude', url: 'https://claude.ai/' },
  { id: 'default-chatgpt', title: 'ChatGPT', url: 'https://chatgpt.com/' },
  { id: 'default-gemini', title: 'Gemini', url: 'https://gemini.google.com/' },
  { id: 'default-copilot', title: 'Microsoft Copilot', url: 'https://copilot.microsoft.com/' },
]

// Addresses

export function isWebTabUrl(value: unknown): value is string {
  if (typeof value !== 'string' || value.length > MAX_WEB_URL_LENGTH) return false
  const url = URL.parse(value)
  return url !== null && WEB_PROTOCOLS.includes(url.protocol) && url.hostname !== ''
}

/** The host name for people to read. */
export function hostLabel(address: string): string {
  return URL.parse(address)?.hostname.replace(/^www\./, '') || address
}

/** Whether two addresses are one bookmark: neither a closing slash nor a fragment tells them apart. */
export function sameBookmarkUrl(a: string, b: string): boolean {
  return bookmarkKey(a) === bookmarkKey(b)
}

function bookmarkKey(address: string): string {
  const url = URL.parse(address)
  if (!url) return address
  url.hash = ''
  return url.href.replace(/\/$/, '')
}

// Bookmarks

export function defaultWebBookmarks(): WebBookmark[] {
  return DEFAULT_WEB_BOOKMARKS.map((bookmark) => ({ ...bookmark }))
}

/** The usable bookmarks of a stored list. An empty list stays empty: the person removed them all. */
export function normalizeWebBookmarks(stored: unknown): WebBookmark[] {
  if (!Array.isArray(stored)) return defaultWebBookmarks()
  const bookmarks = new Map<string, WebBookmark>()
  for (const entry of stored) {
    if (bookmarks.size === MAX_WEB_BOOKMARKS) break
    if (!isPlainObject(entry) || !isWebTabUrl(entry.url)) continue
    const { url } = entry
    const id = cutText(filledText(entry.id) ?? url, MAX_BOOKMARK_ID_LENGTH)
    const title = cutText(filledText(entry.title) ?? hostLabel(url), MAX_BOOKMARK_TITLE_LENGTH)
    if (!bookmarks.has(id)) bookmarks.set(id, { id, title, url })
  }
  return [...bookmarks.values()]
}

function filledText(value: unknown): string | null {
  return (typeof value === 'string' && value.trim()) || null
}

// What pages and the window ask for

/** The user agent of a plain browser, so that sites serve the tabs as they serve anyone. */
export function buildChromeUserAgent(platform: string, engineVersion: string): string {
  const system =
    platform === 'darwin'
      ? 'Macintosh; Intel Mac OS X 10_15_7'
      : platform === 'win32'
        ? 'Windows NT 10.0; Win64; x64'
        : 'X11; Linux x86_64'
  const major = engineVersion.match(/^[0-9]+/)?.[0] ?? '0'
  return `Mozilla/5.0 (${system}) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/${major}.0.0.0 Safari/537.36`
}

type NewWindowRequest = { url: string; disposition: string; features: string }
type NewWindowAction =
  | { kind: 'popup' }
  | { kind: 'tab'; url: string }
  | { kind: 'external'; url: string }
  | { kind: 'deny' }

/** What becomes of a page's request for a new window. */
export function newWindowAction({ url, disposition, features }: NewWindowRequest): NewWindowAction {
  if (url === '' || url === 'about:blank') return { kind: 'popup' }
  if (isWebTabUrl(url)) {
    const isPopup = disposition === 'new-window' || features.trim() !== ''
    return isPopup ? { kind: 'popup' } : { kind: 'tab', url }
  }
  return URL.parse(url)?.protocol === 'mailto:' ? { kind: 'external', url } : { kind: 'deny' }
}

export function isAllowedWebPermission(permission: string): boolean {
  return ALLOWED_WEB_PERMISSIONS.includes(permission)
}

function isContentsId(value: unknown): value is number {
  return typeof value === 'number' && Number.isInteger(value) && value > 0
}

export function parseInsertTextRequest(
  request: unknown,
): { webContentsId: number; text: string } | null {
  if (!isPlainObject(request)) return null
  const { webContentsId, text } = request
  if (!isContentsId(webContentsId) || typeof text !== 'string') return null
  if (text === '' || text.length > MAX_INSERT_TEXT_LENGTH) return null
  return { webContentsId, text }
}

export function parseFaviconRequest(
  request: unknown,
): { webContentsId: number; url: string } | null {
  if (!isPlainObject(request)) return null
  const { webContentsId, url } = request
  return isContentsId(webContentsId) && isWebTabUrl(url) ? { webContentsId, url } : null
}

export function parseOpenInBrowserRequest(request: unknown): string | null {
  return isPlainObject(request) && isWebTabUrl(request.url) ? request.url : null
}

// History

function isWebHistoryDays(value: unknown): value is number {
  if (typeof value !== 'number' || !Number.isInteger(value)) return false
  return (
    value === WEB_HISTORY_OFF || (value >= WEB_HISTORY_MIN_DAYS && value <= WEB_HISTORY_MAX_DAYS)
  )
}

export function normalizeWebHistoryDays(stored: unknown): number {
  return isWebHistoryDays(stored) ? stored : WEB_HISTORY_DEFAULT_DAYS
}

/** The time before which visits are forgotten; null when none are kept. */
export function webHistoryCutoff(days: number, now: Date): string | null {
  if (!isWebHistoryDays(days) || days === WEB_HISTORY_OFF) return null
  return new Date(now.getTime() - days * DAY_MS).toISOString()
}

/** Whether a visit gets an entry of its own: reloading the newest page soon after doesn't. */
export function isNewVisit(newest: WebHistoryEntry | null, url: string, now: Date): boolean {
  if (!isWebTabUrl(url)) return false
  if (newest?.url !== url) return true
  const elapsed = now.getTime() - Date.parse(newest.visitedAt)
  return elapsed < 0 || elapsed >= WEB_HISTORY_REPEAT_MS
}

/** A page's title as the history keeps it: empty when it only repeats the address. */
export function cleanHistoryTitle(title: string, url: string): string {
  const cleaned = cutText(title.replace(/\s+/g, ' ').trim(), MAX_WEB_HISTORY_TITLE_LENGTH)
  return cleaned === url ? '' : cleaned
}

/** Whether the title and address together hold every word of a search text. */
export function matchesWebHistoryQuery(entry: WebHistoryEntry, query: string): boolean {
  const text = joinFields([entry.title, entry.url])
  return normalizeQuery(query)
    .split(/\s+/)
    .every((word) => text.includes(word))
}

export function historyEntryLabel(entry: WebHistoryEntry): string {
  return entry.title.trim() || hostLabel(entry.url)
}

export function webHistoryRetentionLine(days: number): string {
  if (days === WEB_HISTORY_OFF) return "History is off. Pages you open in web tabs aren't kept."
  const unit = days === 1 ? 'day' : 'days'
  return `Pages you open in web tabs are kept on this computer for ${days} ${unit}.`
}
