// What the block editor can hold: paragraphs with line breaks, bold and italic, and lists.

import {
  type Editor,
  Extension,
  type KeyboardShortcutCommand,
  Mark,
  Node,
  wrappingInputRule,
} from '@tiptap/core'
import { closeHistory, history, redo, undo } from '@tiptap/pm/history'
import { Fragment, type ResolvedPos, Slice } from '@tiptap/pm/model'
import { Plugin } from '@tiptap/pm/state'
import { Decoration, DecorationSet } from '@tiptap/pm/view'
import { markdownToPlainText } from '../markdown/blockMarkdown.ts'
import { isSourceText, writeOutSigns } from './pastedHtml.ts'
import { readText } from './readText.ts'
import { inlineNodes } from './textDocument.ts'
import { hasOpenFence } from './verbatim.ts'
import { writeText } from './writeText.ts'

export function getMarkdown(editor: Editor): string {
  return writeText(editor.getJSON())
}

const Document = Node.create({ name: 'doc', topNode: true, content: 'block+' })

const Paragraph = Node.create({
  name: 'paragraph',
  group: 'block',
  content: 'inline*',
  parseHTML: () => [{ tag: 'p' }],
  renderHTML: () => ['p', { dir: 'auto' }, 0],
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
  addKeyboardShortcuts: () => ({ 'Shift-Enter': insertBreak, 'Mod-Enter': insertBreak }),
})

const insertBreak: KeyboardShortcutCommand = ({ editor }) =>
  editor.commands.command(({ tr, state, dispatch }) => {
    const marks = state.storedMarks ?? state.selection.$from.marks()
    dispatch?.(
      tr.replaceSelectionWith(state.schema.nodes.hardBreak.create(), true).ensureMarks(marks),
    )
    return true
  })

const Bold = Mark.create({
  name: 'bold',
  parseHTML: () => [
    { tag: 'strong' },
    // Some programs wrap all that they copy in a <b> that isn't bold.
    { tag: 'b', getAttrs: (element) => element.style.fontWeight !== 'normal' && null },
    {
      style: 'font-weight',
      getAttrs: (weight) => /^(?:bold(?:er)?|[5-9]\d\d)$/.test(weight) && null,
    },
  ],
  renderHTML: () => ['strong', 0],
  addKeyboardShortcuts() {
    return { 'Mod-b': () => this.editor.commands.toggleMark(this.name) }
  },
})

const Italic = Mark.create({
  name: 'italic',
  parseHTML: () => [{ tag: 'em' }, { tag: 'i' }, { style: 'font-style=italic' }],
  renderHTML: () => ['em', 0],
  addKeyboardShortcuts() {
    return { 'Mod-i': () => this.editor.commands.toggleMark(this.name) }
  },
})

const BulletList = Node.create({
  name: 'bulletList',
  group: 'block list',
  content: 'listItem+',
  parseHTML: () => [{ tag: 'ul' }],
  renderHTML: () => ['ul', 0],
  addInputRules() {
    return [wrappingInputRule({ find: /^([-+*]) $/, type: this.type })]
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
    return [
      wrappingInputRule({
        find: /^(\d{1,9})[.)] $/,
        type: this.type,
        getAttributes: ([, start]) => ({ start: Number(start) }),
        joinPredicate: ([, start], list) => list.childCount + list.attrs.start === Number(start),
      }),
    ]
  },
})

const ListItem = Node.create({
  name: 'listItem',
  content: 'paragraph block*',
  defining: true,
  parseHTML: () => [{ tag: 'li' }],
  renderHTML: () => ['li', 0],
  addKeyboardShortcuts() {
    const { editor } = this
    return {
      Enter: () => editor.commands.splitListItem(this.name),
      Tab: () => editor.commands.sinkListItem(this.name),
      'Shift-Tab': () => editor.commands.liftListItem(this.name),
    }
  },
})

const UndoHistory = Extension.create({
  name: 'undoHistory',
  addProseMirrorPlugins: () => [
    history(),
    new Plugin({
      props: {
        handlePaste(view) {
          view.dispatch(closeHistory(view.state.tr)) // undone without what was typed before
          return false
        },
      },
    }),
  ],
  addKeyboardShortcuts() {
    const { editor } = this
    const again = () => redo(editor.state, editor.view.dispatch)
    return {
      'Mod-z': () => undo(editor.state, editor.view.dispatch),
      'Mod-Shift-z': again,
      'Mod-y': again,
    }
  },
})

/** Ties the editor to the text grammar where text goes in or out by another way than typing. */
const TextGrammar = Extension.create({
  name: 'textGrammar',
  priority: 1000, // before the keys of lists, and before the plain text that the core would copy
  addGlobalAttributes: () => [
    {
      types: ['paragraph', 'bulletList', 'orderedList', 'listItem'],
      attributes: { layout: { default: null, rendered: false, keepOnSplit: false } },
    },
  ],
  addKeyboardShortcuts: () => ({
    // Code stays in one paragraph, or each of its lines would get a blank line.
    Enter(props) {
      const { $from } = props.editor.state.selection
      const before = $from.parent.textBetween(0, $from.parentOffset, undefined, '\n')
      return hasOpenFence(before) && insertBreak(props)
    },
  }),
  addProseMirrorPlugins: () => [
    new Plugin({
      props: {
        clipboardTextParser: readPastedText,
        transformPastedHTML: writeOutSigns,
        handlePaste({ state, dispatch }, { clipboardData }) {
          const text = clipboardData?.getData('text/plain')
          if (!text || !isSourceText(clipboardData!.getData('text/html'))) return false
          const pasted = readPastedText(text, state.selection.$from, false)
          dispatch(closeHistory(state.tr).replaceSelection(pasted).scrollIntoView())
          return true
        },
        clipboardTextSerializer({ content }) {
          const isPart = content.childCount === 1 && content.firstChild!.type.name === 'paragraph'
          if (isPart) return content.textBetween(0, content.size, undefined, '\n')
          return markdownToPlainText(writeText({ content: content.toJSON() }))
        },
      },
    }),
  ],
})

function readPastedText(text: string, $context: ResolvedPos, isPlain: boolean): Slice {
  const { schema } = $context.doc.type
  const before = $context.parent.textBetween(0, $context.parentOffset, undefined, '\n')
  if (isPlain || text.trim() === '' || hasOpenFence(before)) {
    const lines = text.replace(/\r\n?/g, '\n')
    const nodes = inlineNodes({ text: lines, marks: new Uint8Array(lines.length) })
    return new Slice(Fragment.fromJSON(schema, nodes), 0, 0)
  }
  return Slice.maxOpen(schema.nodeFromJSON(readText(text)).content)
}

export const richTextExtensions = [
  Document,
  Paragraph,
  GrammarText,
  GrammarHardBreak,
  Bold,
  Italic,
  BulletList,
  OrderedList,
  ListItem,
  UndoHistory,
  TextGrammar,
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
