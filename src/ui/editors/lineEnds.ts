import { replacementBetween } from './markdownFormats.ts'

/**
 * A text area knows "\n" alone. What wasn't touched there keeps the line ends that it had, and `lineEnd`
 * is for new lines.
 */
export function withLineEndsOf(text: string, typed: string, lineEnd = lineEndOf(text)): string {
  if (lineEnd === '\n' && !text.includes('\r')) return inTextArea(typed)
  const { from, to, insert } = replacementBetween(inTextArea(text), inTextArea(typed))
  return (
    text.slice(0, ownPlace(text, from)) +
    insert.replaceAll('\n', lineEnd) +
    text.slice(ownPlace(text, to))
  )
}

export function inTextArea(text: string): string {
  return text.replace(/\r\n?/g, '\n')
}

/** Of the first line. */
export function lineEndOf(text: string): string {
  return /\r?\n/.exec(text)?.[0] ?? '\n'
}

function ownPlace(text: string, placeInArea: number): number {
  let place = placeInArea
  for (let at = text.indexOf('\r\n'); at !== -1 && at < place; at = text.indexOf('\r\n', at + 2)) {
    place += 1
  }
  return place
}
