import { useMemo, useState } from 'react'
import { cutText } from '../../../shared/cutText.ts'
import { writtenText } from '../../../shared/markdown/writtenText.ts'
import { Button } from '../../foundation/controls/Button.tsx'
import { MarkdownView } from '../../markdown/MarkdownView.tsx'
import { changedPlace } from './changedPlace.ts'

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

/** The place that changed, or where nothing did the beginning; and all of it, once it is opened. */
export function VersionText({ text, asWritten, before }: VersionTextProps) {
  const [isOpen, setOpen] = useState(false)
  const place = useMemo(() => (before === null ? null : changedPlace(before, text)), [before, text])
  const read = (part: string) => (asWritten ? part : writtenText(part))
  const isLong = text.length > 160 || text.split('\n', 4).length > 3

  function shown() {
    if (place && !isOpen) {
      const { lead, removed, added, rest } = place
      return (
        <p dir="auto" className="line-clamp-3 whitespace-pre-wrap">
          {read(lead)}
          {removed && <del className="text-text-3">{read(removed)}</del>}
          {added && <ins className="rounded-chip bg-accent/15 no-underline">{read(added)}</ins>}
          {read(rest)}
        </p>
      )
    }
    const part = isOpen ? text : cutText(text, BEGINNING_LENGTH)
    const clamp = isOpen ? '' : 'line-clamp-3'
    return asWritten ? (
      <p dir="auto" className={`whitespace-pre-wrap ${clamp}`}>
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
