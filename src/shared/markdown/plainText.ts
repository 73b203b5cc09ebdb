import { withWholeFences } from './textSections.ts'
import { readEachBlock } from './writtenText.ts'

/** A stored text for where people paste it: what is written, without the signs of bold and italic. */
export function plainText(markdown: string): string {
  return readEachBlock(withWholeFences(markdown), false).replace(/^\n+/, '').trimEnd()
}
