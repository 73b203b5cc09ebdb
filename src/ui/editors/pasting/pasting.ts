// How text comes into the block editor, and leaves it, by the clipboard or by dragging.

import { Extension, type JSONContent } from '@tiptap/core'
import { closeHistory } from '@tiptap/pm/history'
import {
  DOMParser,
  DOMSerializer,
  Fragment,
  type Node,
  type ParseOptions,
  type ResolvedPos,
  type Schema,
  Slice,
} from '@tiptap/pm/model'
import { Plugin, type Selection } from '@tiptap/pm/state'
import { asOneText } from '../../../shared/markdown/asOneText.ts'
import { escapeHtml } from '../../../shared/markdown/escapeHtml.ts'
import { hasOpenFence } from '../../../shared/markdown/fences.ts'
import { readPastedText } from '../../../shared/markdown/pastedText.ts'
import { plainText } from '../../../shared/markdown/plainText.ts'
import { readText } from '../../../shared/markdown/readText.ts'
import { inlineNodes } from '../../../shared/markdown/textDocument.ts'
import { writeText } from '../../../shared/markdown/writeText.ts'
import { lastCopiedText } from '../../markdown/lastCopy.ts'
import { copiedHere, htmlToMarkdown, isSourceText, parsed, withoutHeading } from './pastedHtml.ts'
import { rowsInTable } from './pastedRows.ts'

export const Pasting = Extension.create({
  name: 'pasting',
  priority: 1000, // before the plain text that the core would copy
  addProseMirrorPlugins() {
    const { schema } = this.editor
    return [
      new Plugin({
        props: {
          transformPastedHTML: (html, { state }) => withMarkdown(html, state.selection),
          clipboardParser: new PastedHtmlParser(schema),
          clipboardSerializer: createSerializer(schema),
          clipboardTextParser: (text, $context, isPlain) => readPlainText(text, $context, isPlain),
          transformPasted: (slice, { state }) => keepBlocksApart(slice, state.selection),
          handlePaste(view, { clipboardData }, slice) {
            view.dispatch(closeHistory(view.state.tr)) // undone without what was typed before
            const text = clipboardData?.getData('text/plain')
            const html = clipboardData?.getData('text/html')
            const { $from } = view.state.selection
            if (!text || !html) return false
            // In code the plain text counts, also where the formatted one says nothing.
            if (slice.size > 0 && !isInCode($from) && !isSourceText(html)) return false
            const pasted = keepBlocksApart(readPlainText(text, $from, false), view.state.selection)
            view.dispatch(view.state.tr.replaceSelection(pasted).scrollIntoView())
            return true
          },
          clipboardTextSerializer({ content }) {
            const isPart = content.childCount === 1 && content.firstChild!.type.name === 'paragraph'
            if (isPart) return content.textBetween(0, content.size, undefined, '\n')
            return plainText(writeText({ content: content.toJSON() }))
          },
        },
      }),
    ]
  },
})

const FOREIGN = ':not(p, ul, ol, li, strong, em, br, [data-escaped])'

/**
 * The HTML of other programs as markdown, before the editor's core takes out some of its spaces. Some
 * have an editor of the same make, but headings and links.
 */
function withMarkdown(html: string, { $from, $to }: Selection): string {
  const body = parsed(html)
  if (body.querySelector('[data-pm-slice]') && !body.querySelector(FOREIGN)) return html
  const markdown = htmlToMarkdown(body)
  const copied = copiedHere(markdown)
  const text = copied ? asOneText(copied.text) : markdown
  const isInLine = $from.nodeBefore?.isText || $to.nodeAfter?.isText
  return `<p data-markdown>${escapeHtml(isInLine ? withoutHeading(text) : text)}</p>`
}

class PastedHtmlParser extends DOMParser {
  constructor(schema: Schema) {
    super(schema, DOMParser.fromSchema(schema).rules)
  }

  override parseSlice(html: HTMLElement, options?: ParseOptions): Slice {
    const markdown = html.querySelector('[data-markdown]')?.textContent
    if (markdown === undefined) {
      // As the core does, but it would leave out a line break at the end.
      return super.parseSlice(html, { preserveWhitespace: true, context: options?.context })
    }
    return toSlice(this.schema, readText(markdown).content!)
  }
}

/** Copied with them, the blank lines above each part are there again where it is pasted. */
function createSerializer(schema: Schema): DOMSerializer {
  const { nodes, marks } = DOMSerializer.fromSchema(schema)
  for (const name of ['paragraph', 'bulletList', 'orderedList', 'listItem']) {
    const render = nodes[name]
    nodes[name] = (node) => {
      const [tag, attributes, content] = render(node) as [string, object, 0]
      return [tag, { ...attributes, 'data-blank-lines': node.attrs.layout?.blankLines }, content]
    }
  }
  return new DOMSerializer(nodes, marks)
}

function readPlainText(text: string, $context: ResolvedPos, isPlain: boolean): Slice {
  const { schema } = $context.doc.type
  const lines = text.replace(/\r\n?/g, '\n')
  if (!isPlain && text.trim() !== '' && !isInCode($context)) {
    const copy = lastCopiedText()
    const isCopied = copy?.written === lines
    return toSlice(
      schema,
      isCopied ? readText(asOneText(copy.text)).content! : readPastedText(lines),
    )
  }
  const nodes = inlineNodes({ text: lines, marks: new Uint8Array(lines.length) })
  return new Slice(Fragment.fromJSON(schema, nodes), 0, 0)
}

function toSlice(schema: Schema, blocks: JSONContent[]): Slice {
  return Slice.maxOpen(Fragment.fromJSON(schema, blocks))
}

function isInCode({ parent, parentOffset }: ResolvedPos): boolean {
  return hasOpenFence(parent.textBetween(0, parentOffset, undefined, '\n'))
}

const BLOCK = /^ {0,3}(?:```|~~~|\||>|#{1,6} )/

/**
 * Code, a table, a quote or a heading doesn't become a part of the text that it is pasted into; but rows
 * go on with the table that stands there.
 */
function keepBlocksApart(slice: Slice, { $from, $to }: Selection): Slice {
  // Selected with Ctrl+A, a paragraph comes closed, and would tear the line that it is pasted into.
  const isParagraph = slice.content.childCount === 1 && slice.content.firstChild!.isTextblock
  const { content, openStart, openEnd } = isParagraph ? Slice.maxOpen(slice.content) : slice
  const rows = content.childCount === 1 && continueTable(content.firstChild!, $from, $to)
  if (rows) return new Slice(Fragment.from(rows), 1, 1)
  const isBlock = (node: Node | null) =>
    node?.type.name === 'paragraph' &&
    BLOCK.test(node.textContent) &&
    (content.childCount > 1 || node.childCount > 1)
  const isInText = $from.parentOffset > 0
  const isBeforeText = $to.parentOffset < $to.parent.content.size
  return new Slice(
    content,
    isInText && isBlock(content.firstChild) ? 0 : openStart,
    isBeforeText && isBlock(content.lastChild) ? 0 : openEnd,
  )
}

function continueTable(pasted: Node, $from: ResolvedPos, $to: ResolvedPos): Node | null {
  const linesOf = (node: Node) => node.textBetween(0, node.content.size, undefined, '\n')
  const above = linesOf($from.parent.cut(0, $from.parentOffset))
  const below = linesOf($to.parent.cut($to.parentOffset))
  const rows = pasted.isTextblock && rowsInTable(linesOf(pasted), above, below)
  if (!rows) return null
  const lineBreak = pasted.type.schema.nodes.hardBreak.create()
  const nodes = [
    ...(rows.isBehindRow ? [lineBreak] : []),
    ...pasted.cut(0, rows.border.start).children,
    ...pasted.cut(rows.border.end).children,
    ...(rows.isBeforeRow ? [lineBreak] : []),
  ]
  return pasted.copy(Fragment.from(nodes))
}
