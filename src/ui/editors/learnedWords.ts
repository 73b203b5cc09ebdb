/**
 * The browser draws the red lines, and hears of a word that was added to the dictionary only at its
 * next start. Until then, the editors take the word's line away.
 */

import { Extension } from '@tiptap/core'
import { Plugin, PluginKey } from '@tiptap/pm/state'
import type { DecorationSet, EditorView } from '@tiptap/pm/view'
import { wordForms } from '../../shared/text/wordForms.ts'
import { markParagraphs, type ParagraphMark } from './paragraphMarks.ts'

const marks = new PluginKey<DecorationSet>('learnedWords')
/** In all their forms. */
const words = new Set<string>()
const openEditors = new Set<EditorView>()

window.brindleWick?.onWordLearned((word) => {
  for (const form of wordForms(word)) words.add(form)
  for (const view of openEditors) view.dispatch(view.state.tr.setMeta(marks, true))
})

export const LearnedWords = Extension.create({
  name: 'learnedWords',
  addProseMirrorPlugins: () => [
    markParagraphs(marks, learnedWordsIn),
    new Plugin({
      view(view) {
        openEditors.add(view)
        return { destroy: () => openEditors.delete(view) }
      },
    }),
  ],
})

const WORD_RE = /[\p{L}\p{M}]+(?:['’][\p{L}\p{M}]+)*/gu

function learnedWordsIn(text: string): ParagraphMark[] {
  if (words.size === 0) return []
  return [...text.matchAll(WORD_RE)]
    .filter(([word]) => words.has(word))
    .map(({ index, 0: word }) => [index, index + word.length, { spellcheck: 'false' }])
}
