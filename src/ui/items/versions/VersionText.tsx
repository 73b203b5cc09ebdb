import { useMemo, useState } from 'react'
import { cutText } from '../../../shared/cutText.ts'
import { writtenText } from '../../../shared/markdown/writtenText.ts'
import { Button } from '../../foundation/controls/Button.tsx'
import { cn } from '../../foundation/controls/cn.ts'
import { endlessMark } from '../../markdown/MarkdownParts.tsx'
import { MarkdownView } from '../../markdown/MarkdownView.tsx'
import { shortChanges, type TextPart, textChanges } from './textChanges.ts'

export interface TextOfVersion {
  text: string
  /** Its signs are no formats. */
  asWritten: boolean
}

interface VersionTextProps extends TextOfVersion {
  /** Of the version before it; null: there is none that can be read. */
  before: string | null
}

/** More than three lines show. */
const BEGINNING_LENGTH = 500

/** What changed, or where nothing did the beginning; and all of it, once it is opened. */
export function VersionText({ text, asWritten, before }: VersionTextProps) {
  const [isOpen, setOpen] = useState(false)
  const changes = useMemo(() => {
    const read = asWritten ? (part: string) => part : writtenText
    return before === null || before === text ? [] : textChanges(read(before), read(text))
  }, [before, text, asWritten])
  const whole = changes.length > 0 ? changes.map((part) => part.text).join('') : text
  const isLong = whole.length > 160 || whole.split('\n', 4).length > 3

  function shown() {
    if (changes.length > 0) {
      return (
        <p
          dir="auto"
          data-endless={endlessMark(whole)}
          className={cn('whitespace-pre-wrap', !isOpen && 'line-clamp-8')}
        >
          {(isOpen ? changes : shortChanges(changes)).map((part, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: the parts never change their places
            <Part key={index} {...part} />
          ))}
        </p>
      )
    }
    const part = isOpen ? text : cutText(text, BEGINNING_LENGTH)
    const clamp = isOpen ? '' : 'line-clamp-3'
    return asWritten ? (
      <p dir="auto" data-endless={endlessMark(part)} className={`whitespace-pre-wrap ${clamp}`}>
        {part}
      </p>
    ) : (
      <MarkdownView compact text={part} className={clamp} />
    )
  }
  return (
    <>
      {shown()}
      {isLong && (
        <Button
          variant="ghost"
          size="row"
          aria-expanded={isOpen}
          onClick={() => setOpen(!isOpen)}
          className="mt-1 -ml-2"
        >
          {isOpen ? 'Show less' : 'Show all of it'}
        </Button>
      )}
    </>
  )
}

function Part({ kind, text }: TextPart) {
  if (kind === 'removed') return <del className="text-text-3">{text}</del>
  if (kind === 'added') {
    return <ins className="rounded-chip bg-accent/15 no-underline">{text}</ins>
  }
  return text
}
