import {
  type ClipboardEventHandler,
  type Ref,
  type SyntheticEvent,
  useLayoutEffect,
  useRef,
} from 'react'
import { cn } from '../foundation/controls/cn.ts'
import { Textarea } from '../foundation/controls/Textarea.tsx'
import { inTextArea, lineEndOf, withLineEndsOf } from './lineEnds.ts'
import { replacementBetween } from './markdownFormats.ts'

interface SourceTextProps {
  ref?: Ref<HTMLTextAreaElement>
  label: string
  text: string
  onChange: (text: string) => void
  onPaste?: ClipboardEventHandler<HTMLTextAreaElement>
  hidden?: boolean
  className?: string
}

/** A text that is kept letter by letter: markdown source, or any file. */
export function SourceText({ label, text, onChange, className, ...props }: SourceTextProps) {
  const { noteText, noteCaret } = useCaretInPlace(inTextArea(text))
  const lineEnd = useRef('\n') // also of a text that was emptied
  return (
    <Textarea
      aria-label={label}
      value={text}
      onChange={(event) => {
        const typed = event.target.value
        noteText(typed)
        if (text.includes('\n')) lineEnd.current = lineEndOf(text)
        onChange(withLineEndsOf(text, typed, lineEnd.current))
      }}
      onSelect={noteCaret}
      spellCheck={false}
      autoCorrect="off"
      autoCapitalize="off"
      autoComplete="off"
      wrap="soft"
      className={cn('resize-none font-mono text-small focus:shadow-none', className)}
      {...props}
    />
  )
}

/** When somebody else changes the text, the browser would put the caret at its end. */
function useCaretInPlace(text: string) {
  const shown = useRef(text)
  const caret = useRef({ start: 0, end: 0 })
  const area = useRef<HTMLTextAreaElement>(null)
  useLayoutEffect(() => {
    if (shown.current === text) return
    const { from, to, insert } = replacementBetween(shown.current, text)
    shown.current = text
    if (!area.current || document.activeElement !== area.current) return
    const placeNow = (place: number) =>
      place < to ? Math.min(place, from) : place + insert.length - (to - from)
    const { start, end } = caret.current
    area.current.setSelectionRange(placeNow(start), placeNow(end))
  }, [text])
  return {
    noteText(typed: string) {
      shown.current = typed
    },
    noteCaret({ currentTarget }: SyntheticEvent<HTMLTextAreaElement>) {
      area.current = currentTarget
      caret.current = { start: currentTarget.selectionStart, end: currentTarget.selectionEnd }
    },
  }
}
