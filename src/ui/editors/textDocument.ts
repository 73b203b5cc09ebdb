// The editor's document as plain data: paragraphs, and lists of entries that hold more of both.

import type { JSONContent } from '@tiptap/core'
import { BOLD, ITALIC, type MarkedText } from './textGrammar.ts'

/**
 * How a paragraph, list or list entry was laid out in the text that it was read from. It is
 * written the same way again, so that an edit changes only what was edited.
 */
export interface Layout {
  /** Above it. */
  blankLines?: number
  /** The sign of a list's entries: - + * . ) */
  marker?: string
  /** Spaces before a list's first marker. */
  indent?: number
  /** Columns from the start of an entry's line to its text. */
  width?: number
}

export function layoutOf(node: JSONContent): Layout {
  return node.attrs?.layout ?? {}
}

const MARKS = [
  ['bold', BOLD],
  ['italic', ITALIC],
] as const

export function inlineNodes({ text, marks }: MarkedText): JSONContent[] {
  const nodes: JSONContent[] = []
  for (let start = 0, end = 0; start < text.length; start = end) {
    end = start + 1
    const isBreak = text[start] === '\n'
    while (!isBreak && end < text.length && text[end] !== '\n' && marks[end] === marks[start]) {
      end += 1
    }
    const names = MARKS.filter(([, mark]) => marks[start] & mark).map(([type]) => ({ type }))
    nodes.push({
      ...(isBreak ? { type: 'hardBreak' } : { type: 'text', text: text.slice(start, end) }),
      ...(names.length > 0 && { marks: names }),
    })
  }
  return nodes
}

export function markedTextOf(paragraph: JSONContent): MarkedText {
  const nodes = paragraph.content ?? []
  const text = nodes.map((node) => node.text ?? '\n').join('')
  const marks = new Uint8Array(text.length)
  let start = 0
  for (const node of nodes) {
    const end = start + (node.text ?? '\n').length
    marks.fill(marksOf(node), start, end)
    start = end
  }
  return { text, marks }
}

function marksOf(node: JSONContent): number {
  let marks = 0
  for (const { type } of node.marks ?? []) marks |= MARKS.find(([name]) => name === type)?.[1] ?? 0
  return marks
}
