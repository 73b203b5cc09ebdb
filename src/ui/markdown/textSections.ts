// A preview is cut into sections that are rendered one by one, so that no markdown runs from
// one block into the next, and the blank lines between them can be shown as space.

import { BLOCK_BREAK_MARK } from '../../shared/text/blocks.ts'

interface TextSection {
  text: string
  /** To show above the section. */
  blankLines: number
}

const FENCE_OPEN = '\uFDD1'
const FENCE_CLOSE = '\uFDD2'
const FENCE_SLOT = /\uFDD1(\d+)\uFDD2/g
const FENCED_CODE = /(?<=^|\n|\uFDD0) {0,3}(```|~~~)[^\n]*\n(?:[^\n]*\n)*? {0,3}\1[^\n]*/g
const BREAK_AT_MARK = /\n*\uFDD0/g
const BREAK_AT_MARK_OR_BLANK_LINES = /\n*\uFDD0|\n{3,}/g

/** Cuts at the break marks, and with `keepBlankLines` also where two or more blank lines stand. */
export function splitTextSections(text: string, keepBlankLines: boolean): TextSection[] {
  const whole = [{ text, blankLines: 0 }]
  if (!text.includes(BLOCK_BREAK_MARK) && !(keepBlankLines && text.includes('\n\n\n'))) return whole

  const fences: string[] = []
  const masked = text.replace(
    FENCED_CODE,
    (fence) => `${FENCE_OPEN}${fences.push(fence) - 1}${FENCE_CLOSE}`,
  )
  const sections: TextSection[] = []
  let start = 0
  let gap = 0
  function addSection(end: number) {
    const piece = masked.slice(start, end).replace(FENCE_SLOT, (_, index) => fences[Number(index)])
    const content = piece.replace(/^\n+/, '').trimEnd()
    if (content === '') return
    sections.push({ text: content, blankLines: sections.length === 0 ? 0 : gap })
    gap = 0
  }
  const border = keepBlankLines ? BREAK_AT_MARK_OR_BLANK_LINES : BREAK_AT_MARK
  for (const { index, 0: found } of masked.matchAll(border)) {
    addSection(index)
    const lineBreaks = found.replace(BLOCK_BREAK_MARK, '').length
    gap = Math.max(gap, lineBreaks - 1, 1)
    start = index + found.length
  }
  addSection(masked.length)
  return sections.length > 0 ? sections : whole
}
