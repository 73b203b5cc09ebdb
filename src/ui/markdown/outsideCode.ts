import { findFences } from '../../shared/markdown/fences.ts'

/** Code in backticks, as the first group of an expression. */
export const CODE = '(`+)(?!`)[^`]*(?:(?!\\1(?!`))`+[^`]*)*\\1(?!`)'

/** Changes a text, but for its closed fences. Of another one, the first line is as `unclosed` gives it. */
export function outsideCode(
  text: string,
  change: (text: string) => string,
  unclosed = (line: string) => line,
): string {
  let whole = ''
  let position = 0
  for (const { start, end, isClosed } of findFences(text, linesInLists)) {
    const code = text.slice(start, end)
    whole += change(text.slice(position, start))
    whole += isClosed ? code : unclosed(code)
    position = end
  }
  return whole + change(text.slice(position))
}

/** A fence may begin right behind the marker of a list's entry. */
function linesInLists(text: string): string[] {
  return text.replace(/^ *(?:(?:[-+*]|\d{1,9}[.)]) +)+(?=```|~~~)/gm, '').split('\n')
}
