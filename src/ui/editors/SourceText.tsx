import type { ClipboardEventHandler, Ref } from 'react'
import { cn } from '../foundation/controls/cn.ts'
import { Textarea } from '../foundation/controls/Textarea.tsx'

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
  return (
    <Textarea
      aria-label={label}
      value={text}
      onChange={(event) => onChange(event.target.value)}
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
