import { createContext, use } from 'react'
import type { GuideSlug } from '../../../shared/help/sections.ts'

/** A place in the guides: null for their home, and a heading's id. */
export interface HelpTarget {
  slug: GuideSlug | string | null
  anchor?: string
}

interface Help {
  /** Shows it on the Help screen, or beside the dialog that `origin` stands in. */
  openHelp(target: HelpTarget, origin?: Element): void
}

export const HelpContext = createContext<Help | null>(null)

/** Null outside the application, as in a test of a single part. */
export function useHelp(): Help | null {
  return use(HelpContext)
}
