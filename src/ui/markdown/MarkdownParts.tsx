import { memo, useDeferredValue, useLayoutEffect, useRef, useState } from 'react'
import { changeMarkup } from './changeMarkup.ts'
import { asMarkup } from './sanitize.ts'

/** More than a window shows. */
const FIRST_PARTS = 4
const BLANK_LINE_REM = 1.5
/** In letters: a part gets this long only where a text has no place to cut it. */
const ENDLESS = 100_000
/** For a text whose lines can't each be asked for their direction. */
export const endlessMark = ({ length }: string) => (length > ENDLESS ? '' : undefined)

export interface MarkdownPart {
  markdown: string
  /** Shown as space above a part that begins a section. */
  blankLines?: number | undefined
}

interface MarkdownPartsProps {
  parts: readonly MarkdownPart[]
  render: (markdown: string) => string
}

/**
 * A text in parts, for a `.markdown-text`. What is in sight comes first, and of a text that
 * grows or is being written only what has changed is drawn anew.
 */
export function MarkdownParts({ parts, render }: MarkdownPartsProps) {
  const showsAll = useDeferredValue(true, false)
  const shown = showsAll ? parts : parts.slice(0, FIRST_PARTS)
  return shown.map((part, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: a part has nothing but its place
    <Part key={index} {...part} render={render} isAlone={parts.length === 1} />
  ))
}

interface PartProps extends MarkdownPart {
  render: (markdown: string) => string
  isAlone: boolean
}

const Part = memo(({ markdown, blankLines, render, isAlone }: PartProps) => {
  const part = useRef<HTMLDivElement>(null)
  const markup = asMarkup(render(markdown))
  const [first] = useState(markup)
  useLayoutEffect(() => {
    if (markup !== first) changeMarkup(part.current!, markup)
  })
  return (
    <div
      ref={part}
      className="markdown-part"
      data-block-section={blankLines === undefined ? undefined : ''}
      data-endless={endlessMark(markdown)}
      style={{
        ...(blankLines !== undefined && { marginTop: `${blankLines * BLANK_LINE_REM}rem` }),
        contentVisibility: isAlone ? 'visible' : 'auto',
        containIntrinsicBlockSize: expectedHeight(markdown.length),
      }}
      // biome-ignore lint/security/noDangerouslySetInnerHtml: sanitised when it is rendered
      dangerouslySetInnerHTML={first}
    />
  )
})

/**
 * Of a part that hasn't been in sight yet. Any other keeps its height, also the first one when a
 * second begins: whoever reads in it would lose their place.
 */
function expectedHeight(length: number): string {
  const lines = Math.ceil(length / 60)
  return `auto ${lines * 1.25}rem`
}
