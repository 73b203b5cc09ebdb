import { GUIDE_SITE } from '../../../shared/addresses.ts'
import type { HelpTarget } from './useHelp.ts'

const SITE = new URL(GUIDE_SITE).host
const PAGE = /^\/docs(?:\/([a-z0-9][a-z0-9-]*))?\/?$/

/** The place in the guides that an address of the online guides names; null for any other address. */
export function parseDocsHref(href: string): HelpTarget | null {
  const url = URL.parse(href)
  if (!url || !/^https?:$/.test(url.protocol) || url.host.replace(/^www\./, '') !== SITE)
    return null
  const page = PAGE.exec(url.pathname)
  if (!page) return null
  try {
    const anchor = decodeURIComponent(url.hash.slice(1))
    return { slug: page[1] ?? null, ...(anchor && { anchor }) }
  } catch {
    return null
  }
}
