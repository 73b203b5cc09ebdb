import { GUIDE_SITE } from '../addresses.ts'
import { WHATS_NEW_SLUG } from './sections.ts'

/** Where a guide, or one of its sections, stands in the online guides. */
export function guideWebUrl(slug: string, anchor = ''): string {
  // The page of a release has no sections of its own to link to.
  if (slug === WHATS_NEW_SLUG) return `${GUIDE_SITE}/whats-new`
  return guideUrl(slug, anchor)
}

/** The address that links to a guide have; the application opens it in its own window. */
export function guideUrl(slug: string, anchor = ''): string {
  return `${GUIDE_SITE}/docs/${slug}${anchor && `#${anchor}`}`
}
