import './markdown.css'
import { memo, useEffect, useState } from 'react'
import { cn } from '../foundation/controls/cn.ts'
import { documentParts, frontMatterHtml } from './documentMarkdown.ts'
import { splitFrontMatter } from './frontMatter.ts'
import { MarkdownParts } from './MarkdownParts.tsx'
import { renderMarkdownDocument } from './renderMarkdown.ts'
import { asMarkup } from './sanitize.ts'

interface MarkdownDocumentViewProps {
  text: string
  className?: string | undefined
  /** `false` for a chat reply, where "---" at the top is a rule. */
  frontMatter?: boolean | undefined
}

/** Remembered as a whole: a chat draws its messages anew with every word that arrives. */
export const MarkdownDocumentView = memo(
  ({ text, className, frontMatter: hasFrontMatter = true }: MarkdownDocumentViewProps) => {
    const rested = useRestedText(text)
    const { frontMatter, body } = hasFrontMatter
      ? splitFrontMatter(rested)
      : { frontMatter: null, body: rested }
    return (
      <div className={cn('markdown-text document-text', className)}>
        {frontMatter?.trim() && (
          // biome-ignore lint/security/noDangerouslySetInnerHtml: built from escaped text alone
          <div dangerouslySetInnerHTML={asMarkup(frontMatterHtml(frontMatter))} />
        )}
        <MarkdownParts
          parts={documentParts(body).map((markdown) => ({ markdown }))}
          render={renderMarkdownDocument}
        />
      </div>
    )
  },
)

/** Too much to be read anew with every key. */
const LONG_TEXT = 200_000
const REST_MS = 300

/** A very long text changes only once it has rested for a moment. */
function useRestedText(text: string): string {
  const [rested, setRested] = useState(text)
  const isLong = text.length > LONG_TEXT
  useEffect(() => {
    if (!isLong) return
    const timer = setTimeout(() => setRested(text), REST_MS)
    return () => clearTimeout(timer)
  }, [text, isLong])
  return isLong && rested.length > LONG_TEXT ? rested : text
}
