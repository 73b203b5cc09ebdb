import '../markdown/markdown.css'
import './textEditor.css'
import { closeHistory } from '@tiptap/pm/history'
import { EditorState, Selection } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { EditorContent, useEditor } from '@tiptap/react'
import {
  type ReactNode,
  type Ref,
  useEffect,
  useImperativeHandle,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react'
import { readText } from '../../shared/markdown/readText.ts'
import { readingKey } from '../../shared/text/readingKey.ts'
import { lookupByName } from '../../shared/text/variables.ts'
import { cn } from '../foundation/controls/cn.ts'
import { useRowTabIndex } from '../foundation/controls/rowControls.ts'
import { isForShortcut } from '../foundation/controls/shortcutPress.ts'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { useFeature } from '../foundation/state/useSettings.tsx'
import { LearnedWords } from './learnedWords.ts'
import { pageAsSeen } from './pageAsSeen.ts'
import { createPlaceholder, getMarkdown, richTextExtensions } from './richTextExtensions.ts'
import { selectToEdge } from './selectToEdge.ts'
import { TextToolbar } from './TextToolbar.tsx'
import { VariableSuggestions } from './VariableSuggestions.tsx'
import { createVariableColors, type KnownVariables, recolorVariables } from './variableColors.ts'
import {
  createVariableSuggestionExtension,
  type VariableSuggestionState,
} from './variableSuggestion.ts'

export interface TextEditorHandle {
  focus(): void
  /** Puts another text in place of all of it, as one step to undo. */
  replaceText(text: string): void
}

export interface RichTextHandle extends TextEditorHandle {
  /** Shows another text, without a word to `onChange`. */
  showText(text: string): void
}

interface MarkdownRichEditorProps {
  ref?: Ref<RichTextHandle>
  /** Read when the editor is made; another text needs another editor. */
  value: string
  /** Gets the whole text after each change. */
  onChange: (markdown: string) => void
  placeholder: string
  autoFocus?: boolean | undefined
  minHeightClassName?: string | undefined
  /** Offered behind "{{". */
  variableNames: readonly string[]
  /** At the right of the formatting. */
  tools?: ReactNode
}

/** The editor of block and prompt text: it shows formatted text and stores markdown. */
export function MarkdownRichEditor({
  value,
  onChange,
  placeholder,
  autoFocus = false,
  minHeightClassName = 'min-h-24',
  variableNames,
  tools,
  ref,
}: MarkdownRichEditorProps) {
  const known = useKnownVariables(variableNames)
  const [suggestion, setSuggestion] = useState<VariableSuggestionState | null>(null)

  // The editor is made once and asks for the lists as they are at that moment.
  const latest = useRef({ variableNames, known })
  useLayoutEffect(() => {
    latest.current = { variableNames, known }
  })
  const [setUp] = useState(() => ({
    content: readText(value),
    extensions: [
      ...richTextExtensions,
      LearnedWords,
      createPlaceholder(placeholder),
      createVariableColors(() => latest.current.known),
      createVariableSuggestionExtension(() => latest.current.variableNames, setSuggestion),
    ],
    editorProps: {
      attributes: {
        class: cn('markdown-text text-editor px-3 py-2.5', minHeightClassName),
        dir: 'auto',
        'aria-label': 'Text',
        'aria-multiline': 'true',
        'aria-placeholder': placeholder,
      },
      handleDOMEvents: {
        keydown(view: EditorView, event: KeyboardEvent) {
          pageAsSeen(view, event)
          return isForShortcut(event)
        },
        mousedown: selectToEdge,
      },
    },
  }))
  const editor = useEditor({
    ...setUp,
    onUpdate: ({ editor }) => onChange(getMarkdown(editor)),
  })

  useImperativeHandle(
    ref,
    () => ({
      focus: () => editor.view.focus(),
      replaceText(text) {
        editor
          .chain()
          .command(({ tr }) => Boolean(closeHistory(tr)))
          .setContent(readText(text), { emitUpdate: true })
          .focus()
          .run()
        // For a dialog around it, the text counts as typed.
        editor.view.dom.dispatchEvent(new InputEvent('input', { bubbles: true }))
      },
      showText(text) {
        const { doc: last, plugins, schema, selection } = editor.state
        const doc = schema.nodeFromJSON(readText(text))
        // Whoever is about to write on does so after the last word.
        const caret = selection.eq(Selection.atEnd(last))
          ? Selection.atEnd(doc)
          : Selection.near(doc.resolve(Math.min(selection.from, doc.content.size)))
        // A new state: the steps to undo belong to the text that is gone.
        editor.view.updateState(EditorState.create({ doc, plugins, selection: caret }))
        editor.view.dispatch(editor.state.tr) // tells the toolbar
      },
    }),
    [editor],
  )

  // The editor's own way to begin with the focus would lose the first key.
  useEffect(() => {
    if (!autoFocus) return
    const { view, state } = editor
    view.dispatch(state.tr.setSelection(Selection.atEnd(state.doc)).scrollIntoView())
    view.focus()
  }, [editor, autoFocus])

  // Whatever takes room from the text leaves the line in sight that is being written.
  useEffect(() => {
    const box = editor.view.dom.parentElement!
    let height = box.clientHeight
    const observer = new ResizeObserver(() => {
      const lost = height - box.clientHeight
      height = box.clientHeight
      const { bottom } = editor.view.coordsAtPos(editor.state.selection.head)
      const hidden = bottom - box.getBoundingClientRect().bottom
      if (hidden > 0 && hidden <= lost) editor.commands.scrollIntoView()
    })
    observer.observe(box)
    return () => observer.disconnect()
  }, [editor])

  const tabIndex = useRowTabIndex() ?? 0
  useLayoutEffect(() => {
    editor.view.dom.tabIndex = tabIndex
  }, [editor, tabIndex])

  // What is in sight comes first. Then the rest is laid out, too: the keys that move the caret
  // go only where the text has a place.
  const [isOpening, setIsOpening] = useState(true)
  useEffect(() => {
    const rest = requestIdleCallback(() => setIsOpening(false), { timeout: 500 })
    return () => cancelIdleCallback(rest)
  }, [])

  // biome-ignore lint/correctness/useExhaustiveDependencies: for each new list
  useEffect(() => recolorVariables(editor), [editor, known])

  return (
    <div className="field flex min-h-0 flex-col focus-within:shadow-none">
      <EditorContent
        editor={editor}
        className={cn(
          'flex min-h-0 flex-1 flex-col overflow-y-auto',
          isOpening && 'lays-out-sight',
        )}
      />
      {/* Above the text, but the keyboard reaches the text first. */}
      <div className="order-first flex items-center gap-2 border-b px-1.5 py-1">
        <TextToolbar editor={editor} />
        {tools}
      </div>
      <VariableSuggestions editor={editor} suggestion={suggestion} known={known} />
    </div>
  )
}

/** Whether each variable asks each time; null while variables are switched off. */
function useKnownVariables(names: readonly string[]): KnownVariables | null {
  const isOn = useFeature('variables')
  const { variables } = useAppData()
  const allNames = names.join('\n') // hosts make a new list with every key
  return useMemo(() => {
    if (!isOn) return null
    const asking = new Set(
      variables.filter(({ runtime }) => runtime).map(({ name }) => readingKey(name)),
    )
    return lookupByName(allNames.split('\n').map((name) => [name, asking.has(readingKey(name))]))
  }, [isOn, variables, allNames])
}
