import { type Editor, Extension } from '@tiptap/core'
import { PluginKey } from '@tiptap/pm/state'
import type { DecorationSet } from '@tiptap/pm/view'
import { VARIABLE_TOKEN_RE, variableTokenName } from '../../shared/text/variables.ts'
import { markParagraphs, type ParagraphMark } from './paragraphMarks.ts'

/** Whether the variable that a name in the text means asks for its value; undefined: there is none. */
export type KnownVariables = (name: string) => boolean | undefined

const colors = new PluginKey<DecorationSet>('variableColors')

/** Colours each {{variable}} where it stands; without known variables, none. */
export function createVariableColors(known: () => KnownVariables | null) {
  return Extension.create({
    name: 'variableColors',
    addProseMirrorPlugins: () => [markParagraphs(colors, (text) => colorsIn(text, known()))],
  })
}

/** For when the known variables have changed. */
export function recolorVariables({ view, state }: Editor): void {
  view.dispatch(state.tr.setMeta(colors, true))
}

function colorsIn(text: string, known: KnownVariables | null): ParagraphMark[] {
  if (!known) return []
  return Array.from(text.matchAll(VARIABLE_TOKEN_RE), ({ index, 0: token, 1: inner }) => {
    const asks = known(variableTokenName(inner))
    const kind = asks === undefined ? 'unknown' : asks ? 'asked' : 'value'
    return [index, index + token.length, { class: `variable-${kind}` }]
  })
}
