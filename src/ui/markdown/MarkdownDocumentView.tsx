import './markdown.css'
import { memo } from 'react'
import { cn } from '../foundation/controls/cn.ts'
import { useRestedText } from '../foundation/useRestedText.ts'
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
      <div dir="auto" className={cn('markdown-text document-text', className)}>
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
