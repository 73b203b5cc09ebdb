import './markdown.css'
import { cn } from '../foundation/controls/cn.ts'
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
export function MarkdownView({ text, className, keepBlankLines, compact }: MarkdownViewProps) {
  if (text === '') return <p className={cn('whitespace-pre-wrap', className)} />
  return (
    <div
      className={cn('block-text', compact && 'block-text-compact', className)}
      // biome-ignore lint/security/noDangerouslySetInnerHtml: sanitised when it is rendered
      dangerouslySetInnerHTML={asMarkup(renderMarkdown(text, { keepBlankLines }))}
    />
  )
}
