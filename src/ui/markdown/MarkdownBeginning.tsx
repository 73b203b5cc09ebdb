import './markdown.css'
import { useState } from 'react'
import { cutText } from '../../shared/cutText.ts'
import { cn } from '../foundation/controls/cn.ts'
import { cachedPer } from '../foundation/longLists/cachedPer.ts'
import { renderMarkdown } from './renderMarkdown.ts'
import { asMarkup } from './sanitize.ts'

/** More than a tile or card shows. */
const BEGINNING_LENGTH = 500

interface MarkdownBeginningProps {
  /** Whose text it is: a record that is never changed in place. */
  item: { content: string }
  /** Clamps it to a few lines. */
  className: string
}

/** The first lines of an item's text. */
export function MarkdownBeginning({ item, className }: MarkdownBeginningProps) {
  // A save gives new records, mostly with the same texts.
  const [drawn, setDrawn] = useState(item)
  if (drawn.content !== item.content) setDrawn(item)
  return (
    <div
      dir="auto"
      className={cn('markdown-text block-text block-text-compact', className)}
      // biome-ignore lint/security/noDangerouslySetInnerHtml: sanitised when it is rendered
      dangerouslySetInnerHTML={beginningOf(drawn)}
    />
  )
}

/** Lists have hundreds of them, and show them again at each visit. */
const beginningOf = cachedPer(({ content }: { content: string }) =>
  asMarkup(renderMarkdown(cutText(content, BEGINNING_LENGTH))),
)
