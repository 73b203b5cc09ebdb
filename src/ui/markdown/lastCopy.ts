/**
 * What was copied last. Formatted text says less than the markdown that it was made of: whoever finds
 * this HTML on the clipboard takes the text itself.
 */
interface Copy {
  html: string
  text: string
}

let lastCopy: Copy | null = null

export function lastCopiedText(): Copy | null {
  return lastCopy
}

export function rememberCopy(copy: Copy) {
  lastCopy = copy
}
