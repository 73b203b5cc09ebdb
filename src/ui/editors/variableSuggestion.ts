import { type Editor, Extension } from '@tiptap/core'
import { closeHistory } from '@tiptap/pm/history'
import { type EditorState, Plugin } from '@tiptap/pm/state'
import { joinFields } from '../../shared/text/search.ts'

const MOST_SUGGESTIONS = 8
/**
 * An open variable at the end of a text; "{{!" begins a comment instead. Many scripts put no space
 * before it: only right behind a Latin letter, the braces belong to a word. Some input methods write
 * them wide.
 */
const OPEN_VARIABLE = /(?<![\p{Script=Latin}{｛])((?:\{\{|｛｛)(?![!！])([^{}｛｝\n]*))$/u

export interface VariableSuggestionState {
  items: string[]
  selectedIndex: number
  /** Puts a variable in the place of what was typed. */
  command(name: string): void
  /** Closes the list until another variable is begun. */
  dismiss(): void
  clientRect(): DOMRect
}

interface Query {
  /** Where its braces begin. */
  start: number
  text: string
}

/** Offers the names of variables behind "{{"; the receiver gets null when there is nothing to offer. */
export function createVariableSuggestionExtension(
  names: () => readonly string[],
  receive: (state: VariableSuggestionState | null) => void,
) {
  return Extension.create({
    name: 'variableSuggestion',
    priority: 1100, // before the other meanings of Enter and the arrow keys
    addProseMirrorPlugins() {
      return [suggestionPlugin(this.editor, names, receive)]
    },
  })
}

function suggestionPlugin(
  editor: Editor,
  names: () => readonly string[],
  receive: (state: VariableSuggestionState | null) => void,
) {
  let query: Query | null = null
  let dismissedAt: number | null = null
  let items: string[] = []
  let selectedIndex = 0

  function show() {
    receive(query && { items, selectedIndex, command: insert, dismiss, clientRect })
  }

  function dismiss() {
    dismissedAt = query?.start ?? null
    query = null
    show()
  }

  function insert(name: string) {
    if (!query) return
    // Right behind the braces, "!" would begin a comment.
    const token = name.startsWith('!') ? `{{ ${name}}}` : `{{${name}}}`
    const { tr, selection } = editor.state
    tr.insertText(token, query.start, selection.from).scrollIntoView()
    editor.view.dispatch(closeHistory(tr)) // undone without what was typed before
    editor.view.focus()
  }

  function clientRect(): DOMRect {
    const { left, top, right, bottom } = editor.view.coordsAtPos(editor.state.selection.from)
    return new DOMRect(left, top, right - left, bottom - top)
  }

  return new Plugin({
    view: () => ({
      update(_, last) {
        const found = findQuery(editor.state)
        if (!found) dismissedAt = null
        // A click into a text opens nothing, only typing does.
        const isTyped = !editor.state.doc.eq(last.doc)
        const next = found?.start === dismissedAt || (!query && !isTyped) ? null : found
        if (next?.start === query?.start && next?.text === query?.text) return
        query = next
        selectedIndex = 0
        const searched = joinFields([next?.text.trimStart()])
        items = names()
          .filter((name) => joinFields([name]).includes(searched))
          .slice(0, MOST_SUGGESTIONS)
        show()
      },
      destroy: () => receive(null),
    }),
    props: {
      handleKeyDown(_, event) {
        if (!query || event.isComposing) return false
        if (event.key === 'Escape') {
          event.stopPropagation() // it isn't meant for the screen around the editor
          dismiss()
          return true
        }
        if (items.length === 0) return false
        if (event.key === 'Enter' || (event.key === 'Tab' && !event.shiftKey)) {
          insert(items[selectedIndex])
          return true
        }
        const step = { ArrowDown: 1, ArrowUp: items.length - 1 }[event.key]
        if (step === undefined) return false
        selectedIndex = (selectedIndex + step) % items.length
        show()
        return true
      },
    },
  })
}

function findQuery({ selection }: EditorState): Query | null {
  const { $from, empty, from } = selection
  if (!empty || !$from.parent.isTextblock) return null
  const { parent, parentOffset } = $from
  const before = parent.textBetween(0, parentOffset, undefined, '\n')
  const [, typed, text] = OPEN_VARIABLE.exec(before) ?? []
  const behind = parent.textBetween(parentOffset, parent.content.size, undefined, '\n')
  const isClosed = /^[^{}｛｝\n]*[}｝]{2}/.test(behind)
  return typed === undefined || isClosed ? null : { start: from - typed.length, text }
}
