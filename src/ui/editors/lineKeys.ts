// The block editor's keys where lines belong together: in code, tables and lists.

import { Extension } from '@tiptap/core'
import { autoJoin, joinTextblockBackward, joinTextblockForward } from '@tiptap/pm/commands'
import { type Command, Plugin, type Selection, type Transaction } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { hasOpenFence } from '../../shared/markdown/fences.ts'
import { tokenSpans, withWholeTokens } from '../../shared/markdown/verbatim.ts'

const CODE_INDENT = '  '
const TABLE_ROW = /^ {0,3}\|/
const TABLE_BORDER = /^ {0,3}\|?[ \t]*:?-+:?[ \t]*\|[-:| \t]*$/m

export const LineKeys = Extension.create({
  name: 'lineKeys',
  priority: 1000, // before the keys of lists
  /** Whether the person does something in the text, and doesn't only come by. */
  addStorage: () => ({ isInUse: false }),
  addProseMirrorPlugins() {
    const { storage } = this
    const handleDOMEvents = {
      mousedown() {
        storage.isInUse = true
      },
      keydown(_: unknown, { key }: KeyboardEvent) {
        storage.isInUse ||= key !== 'Tab' && key !== 'Shift'
      },
      blur({ dom }: EditorView) {
        storage.isInUse &&= dom === document.activeElement // only another window has come up
      },
    }
    return [new Plugin({ props: { handleDOMEvents } })]
  },
  addKeyboardShortcuts() {
    const { editor, storage } = this
    const run = (command: Command) => command(editor.state, editor.view.dispatch)
    return {
      Enter: () => run(continueLines) || run(leaveTable),
      'Shift-Enter': () => run(insertBreak),
      'Mod-Enter': () => run(insertBreak),
      // Who goes through the window by keyboard must get past a text without changing it: only where
      // lines begin, these two move them. Elsewhere, and where there is nothing to move, they go on.
      Tab: () =>
        storage.isInUse &&
        (run(indentCode) ||
          (isAtEntries(editor.state.selection) && editor.commands.sinkListItem('listItem'))),
      'Shift-Tab': () =>
        storage.isInUse &&
        (run(outdentCode) ||
          (isAtEntries(editor.state.selection) &&
            listLevel(editor.state.selection) > 1 &&
            editor.commands.liftListItem('listItem'))),
      Backspace: () => run(joinWithListAbove),
      'Mod-Backspace': () => run(joinWithListAbove),
      Delete: () => run(joinWithTextBelow),
      'Mod-Delete': () => run(joinWithTextBelow),
    }
  },
})

const insertBreak: Command = ({ tr, schema, storedMarks, selection }, dispatch) => {
  const marks = storedMarks ?? selection.$from.marks()
  tr.replaceSelectionWith(schema.nodes.hardBreak.create(), true).ensureMarks(marks)
  dispatch?.(tr.scrollIntoView())
  return true
}

/** As paragraphs, lines of code and rows of a table would have blank lines between them. */
const continueLines: Command = (state, dispatch) => {
  const { text, lineStart, lineEnd, caret } = paragraphAround(state.selection)
  const line = text.slice(lineStart, lineEnd)
  const isRow = TABLE_ROW.test(line) || (line.includes('|') && TABLE_BORDER.test(text))
  return (isRow || hasOpenFence(text.slice(0, caret))) && insertBreak(state, dispatch)
}

/** In an empty line below its rows, Enter goes on with a paragraph. */
const leaveTable: Command = ({ tr, schema, selection }, dispatch) => {
  const { text, lineStart, start } = paragraphAround(selection)
  const rows = text.slice(0, lineStart).trimEnd()
  const isBelow =
    lineStart === text.length && TABLE_ROW.test(rows.slice(rows.lastIndexOf('\n') + 1))
  if (!isBelow) return false
  const end = start + rows.length
  tr.delete(end, start + text.length).split(end, 1, [{ type: schema.nodes.paragraph }])
  dispatch?.(tr.scrollIntoView())
  return true
}

const LISTS = ['bulletList', 'orderedList']

/** Below a list, a paragraph goes on with the last entry's text; it doesn't become an entry first. */
const joinWithListAbove: Command = (state, dispatch) => {
  const { $from, empty } = state.selection
  const above = empty ? $from.node(-1).maybeChild($from.index(-1) - 1) : null
  const isBelowList = above != null && LISTS.includes(above.type.name)
  return isBelowList && autoJoin(joinTextblockBackward, LISTS)(state, dispatch)
}

/** Whatever it stands in; but an empty paragraph only goes away. */
const joinWithTextBelow: Command = (state, dispatch) =>
  state.selection.$from.parent.childCount > 0 &&
  autoJoin(joinTextblockForward, LISTS)(state, dispatch)

const indentCode: Command = ({ tr, selection }, dispatch) => {
  const lines = codeLines(selection)
  for (const { start } of lines.toReversed()) tr.insertText(CODE_INDENT, start)
  if (lines.length > 0) dispatch?.(tr)
  return lines.length > 0
}

const outdentCode: Command = ({ tr, selection }, dispatch) => {
  for (const { start, text } of codeLines(selection).toReversed()) {
    const [indent] = /^(?: {1,2}|\t)?/.exec(text)!
    tr.delete(start, start + indent.length)
  }
  if (tr.docChanged) dispatch?.(tr)
  return tr.docChanged
}

/** The line of code that the caret stands at the beginning of, or several selected ones. */
function codeLines(selection: Selection): { start: number; text: string }[] {
  const { $from, $to, empty } = selection
  const { start, text, lineStart, caret } = paragraphAround(selection)
  if (!$from.parent.isTextblock || !$from.sameParent($to)) return []
  const lines: { start: number; text: string }[] = []
  for (let index = lineStart; index <= $to.parentOffset; ) {
    const line = text.slice(index).split('\n', 1)[0]
    const end = index + line.length
    // The fence itself is no code, and further in it might not close any.
    const isCode = hasOpenFence(text.slice(0, index)) && hasOpenFence(text.slice(0, end))
    if (isCode) lines.push({ start: start + index, text: line })
    index = end + 1
  }
  const isAtBeginning = empty && text.slice(lineStart, caret).trim() === ''
  return isAtBeginning || lines.length > 1 ? lines : []
}

/** Whether the caret stands at the beginning of a list's entry, or several are selected. */
function isAtEntries({ $from, $to, empty }: Selection): boolean {
  if (!empty) return !$from.sameParent($to)
  return $from.parentOffset === 0 && $from.index(-1) === 0
}

/**
 * Makes a paragraph of each selected line, for a list that has an entry for each. A variable or
 * comment stays whole: what a list puts into it would be a part of it for good.
 */
export function separateLines(tr: Transaction): true {
  const { from, to } = tr.selection
  const breaks: number[] = []
  tr.doc.nodesBetween(from, to, (node, position) => {
    if (!node.isTextblock) return true
    const written = node.textBetween(0, node.content.size, undefined, '\n')
    const text = withWholeTokens(written, tokenSpans(written))
    const start = position + 1
    const first = text.slice(0, Math.max(from - start, 0)).lastIndexOf('\n')
    const end = text.indexOf('\n', Math.max(to - start, 0))
    const last = end < 0 ? text.length : end
    for (const { index } of text.matchAll(/\n/g)) {
      if (index >= first && index <= last) breaks.push(start + index)
    }
    return false
  })
  const { paragraph } = tr.doc.type.schema.nodes
  for (const position of breaks.toReversed()) {
    tr.split(position + 1, 1, [{ type: paragraph }]).delete(position, position + 1)
  }
  return true
}

function paragraphAround({ $from }: Selection) {
  const caret = $from.parentOffset
  const text = $from.parent.textBetween(0, $from.parent.content.size, undefined, '\n')
  const lineEnd = text.indexOf('\n', caret)
  return {
    /** Where the text begins in the document. */
    start: $from.start(),
    text,
    caret,
    lineStart: text.slice(0, caret).lastIndexOf('\n') + 1,
    lineEnd: lineEnd < 0 ? text.length : lineEnd,
  }
}

function listLevel({ $from }: Selection): number {
  let level = 0
  for (let depth = $from.depth; depth > 0; depth -= 1) {
    if ($from.node(depth).type.name === 'listItem') level += 1
  }
  return level
}
