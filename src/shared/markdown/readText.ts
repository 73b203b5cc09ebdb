import type { JSONContent } from '@tiptap/core'
import type { Token } from 'markdown-it'
import { inlineNodes, type Layout, layoutOf, setSource } from './textDocument.ts'
import { type LayoutMeta, markedText, textGrammar } from './textGrammar.ts'
import { writeParagraph } from './writeParagraph.ts'

const NODE_TYPES: Record<string, string> = {
  bullet_list_open: 'bulletList',
  ordered_list_open: 'orderedList',
  list_item_open: 'listItem',
  paragraph_open: 'paragraph',
}

/** Reads a stored text into the editor's document. */
export function readText(markdown: string): JSONContent {
  const lines = markdown.split(/\r\n?|\n/)
  const [above] = /^(?:[ \t]*\n)*/.exec(markdown)!
  const rows = markdown.split('\n')
  const lastText = rows.findLastIndex((row) => /[^ \t]/.test(row))
  const below = rows.slice(Math.max(lastText, 0) + 1).map((row) => `\n${row}`)
  const root: JSONContent = {
    type: 'doc',
    attrs: { layout: { above, below: below.join('') } },
    content: [],
  }
  const open = [root]
  for (const token of textGrammar.parse(markdown, {})) {
    const parent = open.at(-1)!
    if (token.type === 'inline') {
      readParagraph(token, parent)
      setSource(parent, token.content, open.at(-2)!.content!.at(-2))
    } else if (token.nesting > 0) {
      const node = readNode(token, lines)
      if (node.type === 'listItem' && parent.content!.length === 1) {
        layoutOf(parent).repeats = token.info !== '' && Number(token.info) === parent.attrs!.start
      }
      if (token.level < 2 && node.type !== 'paragraph') {
        const [first, end] = token.map!
        if (node.type === 'listItem') node.attrs!.layout.index = parent.content!.length
        const source = lines.slice(first, end - blankLinesAbove(lines, end)).join('\n')
        setSource(node, source, parent.content!.at(-1))
      }
      // An entry that begins with a list has an empty line of text before it.
      if (parent.type === 'listItem' && parent.content?.length === 0 && node.type !== 'paragraph') {
        parent.content.push({ type: 'paragraph' })
      }
      parent.content!.push(node)
      open.push(node)
    } else {
      if (parent.type === 'listItem' && parent.content?.length === 0) {
        parent.content.push({ type: 'paragraph' })
      }
      open.pop()
    }
  }
  if (root.content!.length === 0) root.content!.push({ type: 'paragraph' })
  return root
}

function readParagraph({ children }: Token, paragraph: JSONContent) {
  const { text, marks } = markedText(children ?? [])
  const hasFormats = marks.some((mark) => mark !== 0)
  // Marks that can't be written again aren't shown either.
  const shown = hasFormats ? writeParagraph({ text, marks }).marks : marks
  paragraph.content = inlineNodes({ text, marks: shown })
}

function readNode(token: Token, lines: readonly string[]): JSONContent {
  const type = NODE_TYPES[token.type]
  const isList = type.endsWith('List')
  const meta: LayoutMeta = token.meta ?? {}
  const layout: Layout = {
    blankLines: blankLinesAbove(lines, token.map![0]),
    ...(isList && { marker: token.markup, indent: meta.indent }),
    ...(meta.width && { width: meta.width }),
  }
  const start = type === 'orderedList' && { start: Number(token.attrGet('start') ?? 1) }
  return { type, attrs: { layout, ...start }, content: [] }
}

function blankLinesAbove(lines: readonly string[], line: number): number {
  let first = line
  while (first > 0 && /^[ \t]*$/.test(lines[first - 1])) first -= 1
  return line - first
}
