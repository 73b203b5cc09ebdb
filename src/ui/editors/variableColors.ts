import { type Editor, Extension, getChangedRanges } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { Plugin, PluginKey, type Transaction } from '@tiptap/pm/state'
import { Decoration, DecorationSet } from '@tiptap/pm/view'
import { readingKey } from '../../shared/text/readingKey.ts'
import { VARIABLE_TOKEN_RE, variableTokenName } from '../../shared/text/variables.ts'

/** Whether each variable asks for its value, by the key of its name. */
export type KnownVariables = ReadonlyMap<string, boolean>

const colors = new PluginKey<DecorationSet>('variableColors')

/** Colours each {{variable}} where it stands; without known variables, none. */
export function createVariableColors(known: () => KnownVariables | null) {
  const draw = (doc: Node) => DecorationSet.create(doc, decorations(doc, known()))
  return Extension.create({
    name: 'variableColors',
    addProseMirrorPlugins: () => [
      new Plugin({
        key: colors,
        state: {
          init: (_, { doc }) => draw(doc),
          apply(change, drawn) {
            if (change.getMeta(colors)) return draw(change.doc)
            return change.docChanged ? drawAnew(drawn, change, known()) : drawn
          },
        },
        props: { decorations: (state) => colors.getState(state) },
      }),
    ],
  })
}

/** For when the known variables have changed. */
export function recolorVariables({ view, state }: Editor): void {
  view.dispatch(state.tr.setMeta(colors, true))
}

/** Only the paragraphs that a change touches: a long text has thousands of others. */
function drawAnew(drawn: DecorationSet, change: Transaction, known: KnownVariables | null) {
  const { doc, mapping } = change
  let now = drawn.map(mapping, doc)
  for (const { newRange } of getChangedRanges(change)) {
    doc.nodesBetween(newRange.from, newRange.to, (node, position) => {
      if (!node.isTextblock) return true
      now = now
        .remove(now.find(position, position + node.nodeSize))
        .add(doc, paragraphDecorations(node, position, known))
      return false
    })
  }
  return now
}

function decorations(doc: Node, known: KnownVariables | null): Decoration[] {
  const found: Decoration[] = []
  doc.descendants((node, position) => {
    if (node.isTextblock) found.push(...paragraphDecorations(node, position, known))
    return !node.isTextblock
  })
  return found
}

function paragraphDecorations(paragraph: Node, position: number, known: KnownVariables | null) {
  if (!known) return []
  const text = paragraph.textBetween(0, paragraph.content.size, undefined, '\n')
  return Array.from(text.matchAll(VARIABLE_TOKEN_RE), ({ index, 0: token, 1: inner }) => {
    const start = position + 1 + index
    const asks = known.get(readingKey(variableTokenName(inner)))
    const kind = asks === undefined ? 'unknown' : asks ? 'asked' : 'value'
    return Decoration.inline(start, start + token.length, { class: `variable-${kind}` })
  })
}
