import { getChangedRanges } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { Plugin, type PluginKey, type Transaction } from '@tiptap/pm/state'
import { Decoration, type DecorationAttrs, DecorationSet } from '@tiptap/pm/view'

/** Where a part of a paragraph's text begins and ends, and how it looks. */
export type ParagraphMark = [start: number, end: number, look: DecorationAttrs]

/**
 * Marks parts of the text on the screen alone. A transaction with the plugin's key as its meta has
 * all of them looked for anew.
 */
export function markParagraphs(
  key: PluginKey<DecorationSet>,
  marksIn: (text: string) => ParagraphMark[],
): Plugin {
  return new Plugin({
    key,
    state: {
      init: (_, { doc }) => drawAll(doc),
      apply(change, drawn) {
        if (change.getMeta(key)) return drawAll(change.doc)
        return change.docChanged ? drawAnew(drawn, change) : drawn
      },
    },
    props: { decorations: (state) => key.getState(state) },
  })

  function drawAll(doc: Node) {
    const found: Decoration[] = []
    doc.descendants((node, position) => {
      if (node.isTextblock) found.push(...decorations(node, position))
      return !node.isTextblock
    })
    return DecorationSet.create(doc, found)
  }

  /** Only the paragraphs that a change touches: a long text has thousands of others. */
  function drawAnew(drawn: DecorationSet, change: Transaction) {
    const { doc, mapping } = change
    let now = drawn.map(mapping, doc)
    for (const { newRange } of getChangedRanges(change)) {
      doc.nodesBetween(newRange.from, newRange.to, (node, position) => {
        if (!node.isTextblock) return true
        now = now
          .remove(now.find(position, position + node.nodeSize))
          .add(doc, decorations(node, position))
        return false
      })
    }
    return now
  }

  function decorations(paragraph: Node, position: number) {
    const text = paragraph.textBetween(0, paragraph.content.size, undefined, '\n')
    const begin = position + 1
    return marksIn(text).map(([start, end, look]) =>
      Decoration.inline(begin + start, begin + end, look),
    )
  }
}
