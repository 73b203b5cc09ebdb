// The editor's document as plain data: paragraphs, and lists of entries that hold more of both.

import type { JSONContent } from '@tiptap/core'
import { ASCII_PUNCTUATION, BOLD, ESCAPED, ITALIC, type MarkedText } from './textGrammar.ts'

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
  /** Of a numbered list: all its entries have the same number. */
  repeats?: boolean
  /** Columns from the start of an entry's line to its text. */
  width?: number
  /** Of an outermost list's entry: its place. */
  index?: number
  /** Around the whole text. */
  above?: string
  below?: string
}

export function layoutOf(node: JSONContent): Layout {
  return node.attrs?.layout ?? {}
}

interface Source {
  markdown: string
  content: JSONContent[]
  /** Of what stood above it. */
  above: Layout | undefined
}

// Beside the layouts, since the editor compares these all the time.
const sources = new WeakMap<Layout, Source>()

/** Notes what a paragraph, or an outermost list or entry, was read from. */
export function setSource(node: JSONContent, markdown: string, above?: JSONContent): void {
  const content = node.content!
  sources.set(layoutOf(node), { markdown, content, above: above && layoutOf(above) })
}

/** What a node was read from, unless it has been changed since. */
export const sourceOf = remembered((node) => {
  const source = sources.get(layoutOf(node))
  return source && areSame(node.content, source.content) ? source.markdown : null
})

/** Whether two neighbours stand as they were read: what is between them is right then. */
export function areUntouched(above: JSONContent | undefined, node: JSONContent): boolean {
  if (!above || sourceOf(above) === null || sourceOf(node) === null) return false
  return sources.get(layoutOf(node))!.above === layoutOf(above)
}

/** With each key only one paragraph changes: all others are the same objects as before. */
export function remembered<Answer>(find: (node: JSONContent) => Answer) {
  const answers = new WeakMap<JSONContent, { answer: Answer }>()
  return (node: JSONContent): Answer => {
    const known = answers.get(node) ?? { answer: find(node) }
    answers.set(node, known)
    return known.answer
  }
}

function areSame(nodes: readonly JSONContent[] = [], others: readonly JSONContent[] = []): boolean {
  return (
    nodes.length === others.length &&
    nodes.every((node, index) => {
      const other = others[index]
      return (
        node.type === other.type &&
        node.text === other.text &&
        node.attrs?.start === other.attrs?.start &&
        areSame(node.marks, other.marks) &&
        areSame(node.content, other.content)
      )
    })
  )
}

const MARKS = [
  ['bold', BOLD],
  ['italic', ITALIC],
  ['escaped', ESCAPED],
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
    const mark = marksOf(node)
    marks.fill(mark, start, end)
    // What is typed between two escaped signs gets their mark, too.
    for (let index = start; mark & ESCAPED && index < end; index += 1) {
      if (!ASCII_PUNCTUATION.test(text[index])) marks[index] &= ~ESCAPED
    }
    start = end
  }
  return { text, marks }
}

function marksOf(node: JSONContent): number {
  let marks = 0
  for (const { type } of node.marks ?? []) marks |= MARKS.find(([name]) => name === type)?.[1] ?? 0
  return marks
}
