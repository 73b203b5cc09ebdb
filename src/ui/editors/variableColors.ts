import { type Editor, Extension } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { Plugin, PluginKey } from '@tiptap/pm/state'
import { Decoration, DecorationSet } from '@tiptap/pm/view'
import { VARIABLE_TOKEN_RE, variableTokenName } from '../../shared/text/variables.ts'

/** Whether each variable asks for its value, by lower-cased name. */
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
          apply: (change, drawn) =>
            change.docChanged || change.getMeta(colors) ? draw(change.doc) : drawn,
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

function decorations(doc: Node, known: KnownVariables | null): Decoration[] {
  const found: Decoration[] = []
  if (!known) return found
  doc.descendants((node, position) => {
    if (!node.isTextblock) return true
    const text = node.textBetween(0, node.content.size, undefined, '\n')
    for (const { index, 0: token, 1: inner } of text.matchAll(VARIABLE_TOKEN_RE)) {
      const start = position + 1 + index
      const asks = known.get(variableTokenName(inner).toLowerCase())
      const kind = asks === undefined ? 'unknown' : asks ? 'asked' : 'value'
      found.push(Decoration.inline(start, start + token.length, { class: `variable-${kind}` }))
    }
    return false
  })
  return found
}
