// What the block editor can hold: paragraphs with line breaks, bold and italic, and lists.

import { type Editor, Extension, InputRule, Mark, Node, wrappingInputRule } from '@tiptap/core'
import { history, redo, undo } from '@tiptap/pm/history'
import type { Node as PmNode } from '@tiptap/pm/model'
import { Plugin } from '@tiptap/pm/state'
import { liftTarget } from '@tiptap/pm/transform'
import { Decoration, DecorationSet } from '@tiptap/pm/view'
import type { Layout } from '../../shared/markdown/textDocument.ts'
import { writeText } from '../../shared/markdown/writeText.ts'
import { withUsualBraces } from '../foundation/controls/variableBraces.ts'
import { cachedPer } from '../foundation/longLists/cachedPer.ts'
import { directionOf, hasRightToLeft } from '../markdown/directions.ts'
import { LineKeys } from './lineKeys.ts'
import { Pasting } from './pasting/pasting.ts'
import { plainNode } from './plainNode.ts'

export function getMarkdown(editor: Editor): string {
  return writeText(plainNode(editor.state.doc))
}

const Document = Node.create({ name: 'doc', topNode: true, content: 'block+' })

const Paragraph = Node.create({
  name: 'paragraph',
  group: 'block',
  content: 'inline*',
  parseHTML: () => [{ tag: 'p' }],
  renderHTML: () => ['p', {}, 0],
})

const GrammarText = Node.create({ name: 'text', group: 'inline' })

const GrammarHardBreak = Node.create({
  name: 'hardBreak',
  group: 'inline',
  inline: true,
  selectable: false,
  linebreakReplacement: true,
  parseHTML: () => [{ tag: 'br' }],
  renderHTML: () => ['br'],
  renderText: () => '\n',
})

const Bold = Mark.create({
  name: 'bold',
  parseHTML: () => [{ tag: 'strong' }, { tag: 'b' }],
  renderHTML: () => ['strong', 0],
  addKeyboardShortcuts() {
    return { 'Mod-b': () => this.editor.commands.toggleMark(this.name) }
  },
})

const Italic = Mark.create({
  name: 'italic',
  parseHTML: () => [{ tag: 'em' }, { tag: 'i' }],
  renderHTML: () => ['em', 0],
  addKeyboardShortcuts() {
    return { 'Mod-i': () => this.editor.commands.toggleMark(this.name) }
  },
})

/** For a sign that stands behind a backslash in the stored text; nobody sees it. */
const Escaped = Mark.create({
  name: 'escaped',
  inclusive: false,
  parseHTML: () => [{ tag: 'span[data-escaped]' }],
  renderHTML: () => ['span', { 'data-escaped': '' }, 0],
})

/** A list is written with the signs that it was typed with. */
const withMarker = (match: RegExpMatchArray) => ({ layout: { marker: match.at(-1) } })

/**
 * In a list, a new entry has its marker already: who types it, too, means the same. With a number
 * that doesn't count on, as a date has, the last entry becomes the line that was typed.
 */
function ownMarkerRule(
  find: RegExp,
  isOwn: (list: PmNode, index: number, marker: string) => boolean,
): InputRule {
  return new InputRule({
    find,
    handler({ state, range, match }) {
      const $from = state.doc.resolve(range.from)
      const isEntry = $from.depth > 2 && $from.node(-1).type.name === 'listItem'
      const isNew = isEntry && $from.index(-2) > 0 && $from.node(-1).textContent === match[0]
      if (!isNew) return null
      const [list, index] = [$from.node(-2), $from.index(-2)]
      const isCounted = list.type.name === 'orderedList' && Number(match[1]) > 0
      if (isOwn(list, index, match[1])) {
        state.tr.delete(range.from, range.to)
      } else if (isCounted && index === list.childCount - 1) {
        const line = $from.blockRange()!
        state.tr.lift(line, liftTarget(line)!)
      } else return null
      return undefined
    },
  })
}

/** What stands above the line that a rule is for. */
function nodeAbove({ state: { doc }, range }: Parameters<InputRule['handler']>[0]): PmNode | null {
  return doc.resolve(doc.resolve(range.from).before()).nodeBefore
}

/** Behind "- ", it shows that the sign was no list's marker, but a minus, or the first of "- - -" or "* * *". */
const NO_ENTRY = /^(?:\p{Sc} ?\d|\d[\d.,' ]*-? ?(?:\p{Sc}|EUR|USD|GBP|CHF)|([-*]) \1)$/u

const BulletList = Node.create({
  name: 'bulletList',
  group: 'block list',
  content: 'listItem+',
  parseHTML: () => [{ tag: 'ul' }],
  renderHTML: () => ['ul', {}, 0],
  addInputRules() {
    const { type } = this
    // "+" begins none: it mostly stands before a sum.
    const find = /^([-*]) $/
    const wrap = wrappingInputRule({ find, type, getAttributes: withMarker })
    return [
      ownMarkerRule(
        /^([-+*]) $/,
        (list, _, marker) =>
          list.type === type && (marker === '+') === (list.attrs.layout?.marker === '+'),
      ),
      new InputRule({
        find,
        handler(props) {
          const above = nodeAbove(props)
          const lines = above?.isTextblock && above.textBetween(0, above.content.size, '', '\n')
          const isSum = props.match[1] === '-' && lines && /(?:^|\n)[-+] .*$/.test(lines)
          return isSum ? null : wrap.handler(props)
        },
      }),
      new InputRule({
        find: NO_ENTRY,
        handler({ state: { doc, tr }, range, match: [text, sign = '-'] }) {
          const $from = doc.resolve(range.from)
          const list = $from.depth > 2 ? $from.node(-2) : null
          const isNew = list?.childCount === 1 && list.textContent === text
          if (!isNew || list.attrs.layout?.marker !== sign) return null
          const line = $from.blockRange()!
          tr.lift(line, liftTarget(line)!).insertText(`${sign} `, tr.mapping.map(range.from))
          return undefined
        },
        undoable: false, // Backspace takes a letter
      }),
    ]
  },
})

const OrderedList = Node.create({
  name: 'orderedList',
  group: 'block list',
  content: 'listItem+',
  addAttributes: () => ({
    start: { default: 1, parseHTML: (element) => (element as HTMLOListElement).start ?? 1 },
  }),
  parseHTML: () => [{ tag: 'ol' }],
  renderHTML: ({ HTMLAttributes: { start } }) => ['ol', start === 1 ? {} : { start }, 0],
  addInputRules() {
    const find = /^(\d{1,9})([.)]) $/
    const continues = (list: PmNode, number: string) =>
      list.type === this.type && list.childCount + list.attrs.start === Number(number)
    const wrap = wrappingInputRule({
      find,
      type: this.type,
      getAttributes: withMarker,
      joinPredicate: ([, number], list) => continues(list, number),
    })
    return [
      ownMarkerRule(
        find,
        (list, index, number) =>
          list.type === this.type && list.attrs.start + index === Number(number),
      ),
      new InputRule({
        find,
        handler(props) {
          const above = nodeAbove(props)
          const [, number] = props.match
          // A list is counted through: behind another number, the line is text.
          const isList = number === '1' || (above !== null && continues(above, number))
          return isList ? wrap.handler(props) : null
        },
      }),
    ]
  },
})

const ListItem = Node.create({
  name: 'listItem',
  content: 'paragraph block*',
  defining: true,
  parseHTML: () => [{ tag: 'li' }],
  renderHTML: () => ['li', {}, 0],
  addKeyboardShortcuts() {
    return { Enter: () => this.editor.commands.splitListItem(this.name) }
  },
})

/**
 * The marks of a list stand where its own words begin, whatever the text around it begins with. Below a
 * line in Arabic, the browser would turn around a phone number.
 */
const Directions = Extension.create({
  name: 'directions',
  addProseMirrorPlugins: () => [
    new Plugin({ props: { decorations: ({ doc }) => directionsIn(doc) } }),
  ],
})

const directionsIn = cachedPer((doc: PmNode) => {
  const found: Decoration[] = []
  doc.descendants((node, position) => {
    const isList = node.type.name === 'bulletList' || node.type.name === 'orderedList'
    // One without words has the direction of the text.
    if (isList && /\p{L}/u.test(node.textContent)) {
      found.push(Decoration.node(position, position + node.nodeSize, { dir: 'auto' }))
    }
    if (!node.isTextblock) return
    if (isRightToLeft(node)) found.push(...leftToRightLines(node, position + 1))
    return false
  })
  return DecorationSet.create(doc, found)
})

const isRightToLeft = cachedPer(({ textContent }: PmNode) => hasRightToLeft(textContent))

function leftToRightLines(paragraph: PmNode, start: number): Decoration[] {
  const text = paragraph.textBetween(0, paragraph.content.size, undefined, '\n')
  return Array.from(text.matchAll(/(?<=\n).+/g))
    .filter(([line]) => directionOf(line) !== 'rtl')
    .map(({ 0: line, index }) =>
      Decoration.inline(start + index, start + index + line.length, { dir: 'ltr' }),
    )
}

const VariableBraces = Extension.create({
  name: 'variableBraces',
  addInputRules: () => [
    new InputRule({
      find(text) {
        const found = withUsualBraces(text)
        return found && { index: text.length - found.token.length, text: found.token, data: found }
      },
      handler({ state, range, match }) {
        state.tr.insertText(match.data?.usual, range.from, range.to)
      },
      undoable: false, // Backspace takes a letter
    }),
  ],
})

/** With nothing left to undo in another field, the browser goes on here, where nobody looks. */
const refusesOthersUndo = new Plugin({
  props: {
    handleDOMEvents: {
      beforeinput(view, event) {
        const isFromElsewhere = event.inputType.startsWith('history') && !view.hasFocus()
        if (isFromElsewhere) event.preventDefault()
        return isFromElsewhere
      },
    },
  },
})

const UndoHistory = Extension.create({
  name: 'undoHistory',
  addProseMirrorPlugins: () => [refusesOthersUndo, history()],
  addKeyboardShortcuts() {
    const { editor } = this
    // Also with nothing to redo: the key tables would go on to the same keys without Shift.
    const again = () => redo(editor.state, editor.view.dispatch) || true
    return {
      'Mod-z': () => undo(editor.state, editor.view.dispatch),
      'Mod-Shift-z': again,
      'Mod-y': again,
    }
  },
})

/**
 * The editor's keys with Shift are those of the application, such as that of AI assist. The key
 * tables would take them for the same without Shift, and mark the whole text for "Mod-a".
 */
const ShiftedKeys = Extension.create({
  name: 'shiftedKeys',
  priority: 1000,
  addKeyboardShortcuts: () =>
    Object.fromEntries(['a', 'b', 'i', 'y'].map((key) => [`Mod-Shift-${key}`, () => true])),
})

/** Keeps how a text was laid out. */
const Layouts = Extension.create({
  name: 'layouts',
  addGlobalAttributes: () => [
    {
      types: ['doc', 'paragraph', 'bulletList', 'orderedList', 'listItem'],
      attributes: {
        layout: { default: null, rendered: false, keepOnSplit: false, parseHTML: copiedLayout },
      },
    },
  ],
})

function copiedLayout({ dataset }: HTMLElement): Layout | null {
  const blankLines = Number(dataset.blankLines)
  return blankLines >= 0 && blankLines < 10 ? { blankLines } : null
}

export const richTextExtensions = [
  Document,
  Paragraph,
  GrammarText,
  GrammarHardBreak,
  Bold,
  Italic,
  Escaped,
  BulletList,
  OrderedList,
  ListItem,
  Directions,
  VariableBraces,
  UndoHistory,
  ShiftedKeys,
  Layouts,
  LineKeys,
  Pasting,
]

/** Shows a text in the first paragraph while the editor is empty. */
export function createPlaceholder(text: string) {
  return Extension.create({
    name: 'placeholder',
    addProseMirrorPlugins: () => [
      new Plugin({
        props: {
          decorations({ doc }) {
            const { firstChild } = doc
            const isEmpty =
              doc.childCount === 1 &&
              firstChild!.type.name === 'paragraph' &&
              firstChild!.childCount === 0
            if (!isEmpty) return null
            const look = { class: 'text-editor-placeholder', 'data-placeholder': text }
            return DecorationSet.create(doc, [Decoration.node(0, firstChild!.nodeSize, look)])
          },
        },
      }),
    ],
  })
}
