import type { HelpTarget } from '../foundation/guides/useHelp.ts'

/** A place that a viewer shows. The same one again is another location: it is scrolled to again. */
export interface HelpLocation extends HelpTarget {
  nonce: number
}

let lastNonce = 0

export function helpLocation({ slug, anchor }: HelpTarget): HelpLocation {
  lastNonce += 1
  return { slug, ...(anchor && { anchor }), nonce: lastNonce }
}
