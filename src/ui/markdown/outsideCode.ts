import { findFences } from '../../shared/markdown/fences.ts'

/** Code in backticks, as the first group of an expression. */
export const CODE = '(`+)(?!`)[^`]*(?:(?!\\1(?!`))`+[^`]*)*\\1(?!`)'

/**
 * Changes a text, but for its fences. One that isn't closed, as in a reply that is being written, takes in
 * all below, unless `unclosed` makes text of its first line.
 */
export function outsideCode(
  text: string,
  change: (text: string) => string,
  unclosed: (line: string) => string,
): string {
  let whole = ''
  let position = 0
  for (const { start, end, isClosed } of findFences(text, linesInLists)) {
    const code = text.slice(start, end)
    const shown = isClosed ? code : unclosed(code)
    whole += change(text.slice(position, start))
    if (!isClosed && shown === code) return whole + text.slice(start)
    whole += shown
    position = end
  }
  return whole + change(text.slice(position))
}

/** A fence may begin right behind the marker of a list's entry. */
function linesInLists(text: string): string[] {
  return text.replace(/^ *(?:(?:[-+*]|\d{1,9}[.)]) +)+(?=```|~~~)/gm, '').split('\n')
}
