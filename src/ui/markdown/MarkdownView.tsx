import './markdown.css'
import { memo } from 'react'
import { splitTextSections } from '../../shared/markdown/textSections.ts'
import { cn } from '../foundation/controls/cn.ts'
import { blockParts } from './blockMarkdown.ts'
import { type MarkdownPart, MarkdownParts } from './MarkdownParts.tsx'
import { renderMarkdown } from './renderMarkdown.ts'
import { asMarkup } from './sanitize.ts'

interface MarkdownViewProps {
  text: string
  className?: string | undefined
  /** Shows runs of blank lines as space. */
  keepBlankLines?: boolean | undefined
  /** For rows and cards: headings are as large as the text. */
  compact?: boolean | undefined
}

/** Block or prompt text as it will look; documents and chat have a view of their own. */
export const MarkdownView = memo(
  ({ text, className, keepBlankLines = false, compact }: MarkdownViewProps) => {
    if (text === '') return <p className={cn('whitespace-pre-wrap', className)} />
    const look = cn('markdown-text block-text', compact && 'block-text-compact', className)
    const parts = sectionParts(text, keepBlankLines)
    if (parts.length > 1) {
      return (
        <div dir="auto" className={look}>
          <MarkdownParts parts={parts} render={renderMarkdown} />
        </div>
      )
    }
    return (
      <div
        dir="auto"
        className={look}
        // biome-ignore lint/security/noDangerouslySetInnerHtml: sanitised when it is rendered
        dangerouslySetInnerHTML={asMarkup(renderMarkdown(parts[0].markdown))}
      />
    )
  },
)

function sectionParts(text: string, keepBlankLines: boolean): MarkdownPart[] {
  return splitTextSections(text, keepBlankLines).flatMap(({ text, blankLines }) =>
    blockParts(text).map((markdown, index) =>
      index > 0 ? { markdown } : { markdown, blankLines },
    ),
  )
}
