import { Download } from 'lucide-react'
import {
  type ClipboardEvent,
  type ReactNode,
  type Ref,
  useEffect,
  useEffectEvent,
  useImperativeHandle,
  useRef,
  useState,
} from 'react'
import { escapeHtml } from '../../shared/markdown/escapeHtml.ts'
import { hasOpenFence } from '../../shared/markdown/fences.ts'
import { Button } from '../foundation/controls/Button.tsx'
import { CopyLabel } from '../foundation/controls/CopyLabel.tsx'
import { cn } from '../foundation/controls/cn.ts'
import { Segments } from '../foundation/controls/Segments.tsx'
import { variableBox } from '../foundation/controls/variableBraces.ts'
import { MARKDOWN_FORMAT_EVENT } from '../foundation/markdownFormat.ts'
import { useLatestCallback } from '../foundation/useLatestCallback.ts'
import { MarkdownDocumentView } from '../markdown/MarkdownDocumentView.tsx'
import { FormatToolbar } from './FormatToolbar.tsx'
import { withLineEndsOf } from './lineEnds.ts'
import type { TextEditorHandle } from './MarkdownRichEditor.tsx'
import { applyMarkdownFormat, type FormatAction, replacementBetween } from './markdownFormats.ts'
import { pastedMarkdown, withoutHeading } from './pasting/pastedHtml.ts'
import { continueRows } from './pasting/pastedRows.ts'
import { SkillMdFileText } from './SkillMdFileText.tsx'
import { SourceText } from './SourceText.tsx'
import { useMarkdownDocumentActions } from './useMarkdownDocumentActions.ts'
import { useSamePlace } from './useSamePlace.ts'

export type MarkdownDocMode = 'edit' | 'preview' | 'file'

const MODE_OPTIONS = [
  { value: 'preview', label: 'Preview' },
  { value: 'edit', label: 'Edit' },
] as const
const SKILL_MODE_OPTIONS = [
  { value: 'edit', label: 'Edit' },
  { value: 'file', label: 'File' },
] as const

const SKILL_NOTE = 'A Skill: instructions an AI app follows. Saved exactly as you write them.'
const DOCUMENT_NOTE =
  'Markdown editor for drafting .md documents. Saved exactly as written: no blocks, no variables.'

const TEXT_NAMES = { document: 'Markdown', skill: 'Instructions' }

interface MarkdownDocEditorProps {
  text: string
  onChangeText: (text: string) => void
  mode: MarkdownDocMode
  onModeChange: (mode: MarkdownDocMode) => void
  /** Of the document; a download is named after it. */
  name: string
  variant?: 'document' | 'skill'
  /** The finished SKILL.md, for a Skill that has one. */
  fileText?: string | undefined
  /** A Skill's own buttons. */
  actions?: ReactNode
  note?: string | null
  ref?: Ref<TextEditorHandle>
  /** At the right of the formats. */
  tools?: ReactNode
}

const FILLS_PANE = 'min-h-0 flex-1'
/** Other things stand in the same pane, which scrolls and is a container for sizes. */
const GROWS_IN_PANE = 'field-sizing-content max-h-[100cqh] min-h-80'

/** The editor of markdown source: the text is stored exactly as it is written. */
export function MarkdownDocEditor({
  text,
  onChangeText,
  mode: wantedMode,
  onModeChange,
  name,
  variant = 'document',
  fileText,
  actions,
  note = SKILL_NOTE,
  ref,
  tools,
}: MarkdownDocEditorProps) {
  const area = useRef<HTMLTextAreaElement>(null)
  const hasFile = variant === 'skill' && fileText !== undefined
  const mode = shownMode(wantedMode, hasFile)
  const canFormat = mode === 'edit'
  const height = variant === 'skill' ? GROWS_IN_PANE : FILLS_PANE
  const editor = useFormatEvents(canFormat, format)

  const focusesText = useRef(false)
  useEffect(() => {
    if (mode === 'edit' && focusesText.current) area.current?.focus()
    focusesText.current = false
  }, [mode])

  const takeCaretAlong = useSamePlace(text, mode, area, editor)

  // Behind another view, the text waits with its caret, its place and its steps to undo.
  const [wasEdited, setWasEdited] = useState(false)
  if (mode === 'edit' && !wasEdited) setWasEdited(true)

  function changeMode(next: MarkdownDocMode) {
    focusesText.current = next === 'edit'
    if (next === 'edit') takeCaretAlong()
    onModeChange(next)
  }

  /** What is typed comes from the text area with the right line ends. */
  const setText = (next: string) => onChangeText(withLineEndsOf(text, next))

  function format(action: FormatAction) {
    if (area.current) applyFormat(area.current, action, setText)
  }

  const formatText = useLatestCallback(format)
  useImperativeHandle(ref, () => ({
    focus: () => area.current?.focus({ preventScroll: true }),
    replaceText(next) {
      const text = area.current
      if (!text || text.hidden) return setText(next)
      // Another text is read from its start.
      typeText(text, next, setText, () => {
        text.setSelectionRange(0, 0)
        text.scrollTop = 0
      })
    },
  }))
  return (
    <div
      ref={editor}
      {...(variant === 'skill' && variableBox)}
      data-markdown-format-editor={canFormat ? '' : undefined}
      className={cn('flex flex-col gap-2', variant === 'document' && FILLS_PANE)}
    >
      <div className="flex flex-wrap items-center gap-2">
        <Segments
          label="Markdown view"
          segments={hasFile ? SKILL_MODE_OPTIONS : MODE_OPTIONS}
          value={mode}
          onChange={changeMode}
        />
        <div className="ml-auto flex flex-wrap items-center gap-2">
          {variant === 'skill' ? actions : <DocumentActions text={text} name={name} />}
        </div>
      </div>
      <Note>{variant === 'skill' ? note : DOCUMENT_NOTE}</Note>
      {canFormat && (
        <div className="flex items-center gap-2">
          <FormatToolbar onFormat={formatText} />
          <div className="ml-auto empty:hidden">{tools}</div>
        </div>
      )}
      {(mode === 'edit' || wasEdited) && (
        <SourceText
          ref={area}
          hidden={mode !== 'edit'}
          label={TEXT_NAMES[variant]}
          text={text}
          onChange={onChangeText}
          onPaste={pasteFormatted}
          className={height}
        />
      )}
      {mode === 'file' && <SkillMdFileText text={fileText ?? ''} className={height} />}
      {mode === 'preview' && <Preview text={text} />}
    </div>
  )
}

function shownMode(wanted: MarkdownDocMode, hasFile: boolean): MarkdownDocMode {
  if (hasFile) return wanted === 'file' ? 'file' : 'edit'
  return wanted === 'file' ? 'preview' : wanted
}

/** The keyboard shortcuts send their format to the element that this ref is put on. */
function useFormatEvents(isOn: boolean, format: (action: FormatAction) => void) {
  const editor = useRef<HTMLDivElement>(null)
  const answer = useEffectEvent((event: Event) => {
    format((event as CustomEvent<FormatAction>).detail)
  })
  useEffect(() => {
    const element = editor.current
    if (!isOn || !element) return
    const listener = (event: Event) => answer(event)
    element.addEventListener(MARKDOWN_FORMAT_EVENT, listener)
    return () => element.removeEventListener(MARKDOWN_FORMAT_EVENT, listener)
  }, [isOn])
  return editor
}

function applyFormat(
  area: HTMLTextAreaElement,
  action: FormatAction,
  onChangeText: (text: string) => void,
) {
  const { value, selectionStart, selectionEnd } = area
  const result = applyMarkdownFormat(action, value, selectionStart, selectionEnd)
  if (result.text === value) return
  typeText(area, result.text, onChangeText, () =>
    area.setSelectionRange(result.selectionStart, result.selectionEnd),
  )
}

/**
 * Changes the text as typing would, so that one undo takes all of it back. Where that isn't
 * possible the text is set, and drawn later. `select` is called once the text is there.
 */
function typeText(
  area: HTMLTextAreaElement,
  text: string,
  onChangeText: (text: string) => void,
  select: () => void,
) {
  const { from, to, insert } = replacementBetween(area.value, text)
  area.focus()
  area.setSelectionRange(from, to)
  const isDone = insert ? insertAtCaret(insert) : document.execCommand('delete')
  if (isDone && area.value === text) return select()
  onChangeText(text)
  requestAnimationFrame(select)
}

/** Headings, lists and links of another program stay what they are; in code, only words count. */
function pasteFormatted(event: ClipboardEvent<HTMLTextAreaElement>) {
  const { value, selectionStart, selectionEnd } = event.currentTarget
  const markdown = pastedMarkdown(event.clipboardData)
  const above = value.slice(0, selectionStart)
  const below = value.slice(selectionEnd)
  if (markdown === null || hasOpenFence(above)) return
  const isInLine = /.$/.test(above) || /^./.test(below)
  const pasted = isInLine ? withoutHeading(markdown) : markdown
  if (!insertAtCaret(continueRows(pasted, above, below))) return
  event.preventDefault()
  // Unlike after a paste of its own, the browser may leave the caret out of sight.
  event.currentTarget.blur()
  event.currentTarget.focus()
}

/** As HTML: of plain text, the browser inserts each line by itself, which takes seconds for some hundred. */
function insertAtCaret(text: string): boolean {
  return document.execCommand('insertHTML', false, escapeHtml(text))
}

function Preview({ text }: { text: string }) {
  if (text.trim() === '') {
    return <Note>Nothing to show yet. Switch to Edit and start writing.</Note>
  }
  return <MarkdownDocumentView text={text} className="min-h-0 flex-1 overflow-y-auto" />
}

function Note({ children }: { children: string | null }) {
  return children && <p className="text-caption text-text-3">{children}</p>
}

function DocumentActions({ text, name }: { text: string; name: string }) {
  const { copied, copy, download } = useMarkdownDocumentActions()
  return (
    <>
      <Button variant="outline" size="sm" onClick={() => copy(text)}>
        <CopyLabel copied={copied}>Copy</CopyLabel>
      </Button>
      <Button variant="outline" size="sm" onClick={() => download(text, name)}>
        <Download />
        Download .md
      </Button>
    </>
  )
}
