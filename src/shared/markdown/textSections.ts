// A composed text is read block by block, so that no markdown runs from one into the next. A
// preview is cut into sections for that, which also lets the blank lines between them show.

import { BLOCK_BREAK_MARK } from '../text/blocks.ts'
import { findFences } from './fences.ts'
import { isInside, type Span } from './verbatim.ts'
import { writtenText } from './writtenText.ts'

interface TextSection {
  text: string
  /** To show above the section. */
  blankLines: number
}

const BREAK_AT_MARK = /\n*\uFDD0/g
const BREAK_AT_MARK_OR_BLANK_LINES = /\n*\uFDD0|\n{3,}/g

/** Cuts at the break marks, and with `keepBlankLines` also where two or more blank lines stand. */
export function splitTextSections(text: string, keepBlankLines: boolean): TextSection[] {
  const whole = [{ text, blankLines: 0 }]
  if (!text.includes(BLOCK_BREAK_MARK) && !(keepBlankLines && text.includes('\n\n\n'))) return whole

  const source = withWholeFences(text)
  const fences = closedFences(source)
  const sections: TextSection[] = []
  let start = 0
  let gap = 0
  function addSection(end: number) {
    const content = source.slice(start, end).replace(/^\n+/, '').trimEnd()
    if (content === '') return
    sections.push({ text: content, blankLines: sections.length === 0 ? 0 : gap })
    gap = 0
  }
  const border = keepBlankLines ? BREAK_AT_MARK_OR_BLANK_LINES : BREAK_AT_MARK
  for (const { index, 0: found } of source.matchAll(border)) {
    if (isInside(fences, index)) continue
    addSection(index)
    const lineBreaks = found.replace(BLOCK_BREAK_MARK, '').length
    gap = Math.max(gap, lineBreaks - 1)
    start = index + found.length
  }
  addSection(source.length)
  return sections.length > 0 ? sections : whole
}

/**
 * A fence that one block opens and a later one closes is one piece of code. In the blocks, it was
 * none.
 */
export function withWholeFences(text: string): string {
  if (!text.includes(BLOCK_BREAK_MARK)) return text
  let whole = ''
  let position = 0
  for (const { start, end } of closedFences(text)) {
    if (!text.slice(start + 1, end).includes(BLOCK_BREAK_MARK)) continue
    const border = text.startsWith(BLOCK_BREAK_MARK, start) ? BLOCK_BREAK_MARK : ''
    whole += text.slice(position, start) + border + writtenText(text.slice(start, end))
    position = end
  }
  return whole + text.slice(position)
}

function closedFences(text: string): Span[] {
  const linesOf = (text: string) => text.replaceAll(BLOCK_BREAK_MARK, '').split('\n')
  return findFences(text, linesOf).filter(({ isClosed }) => isClosed)
}
