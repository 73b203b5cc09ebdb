/**
 * What was copied last. Formatted text says less than the markdown that it was made of: whoever finds
 * this HTML on the clipboard takes the text itself.
 */
export interface Copy {
  /** Empty: plain text alone. */
  html: string
  text: string
  /** The same in a document. */
  written: string
}

let lastCopy: Copy | null = null

export function lastCopiedText(): Copy | null {
  return lastCopy
}

export function rememberCopy(copy: Copy) {
  lastCopy = copy
}
