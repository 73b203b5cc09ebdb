import './markdown.css'
import { memo } from 'react'
import { cn } from '../foundation/controls/cn.ts'
import { useRestedText } from '../foundation/useRestedText.ts'
import { documentParts, frontMatterHtml } from './documentMarkdown.ts'
import { splitFrontMatter } from './frontMatter.ts'
import { MarkdownParts } from './MarkdownParts.tsx'
import { renderMarkdownDocument, renderReply } from './renderMarkdown.ts'
import { asMarkup } from './sanitize.ts'

interface MarkdownDocumentViewProps {
  text: string
  className?: string | undefined
  /** Of a chat: there, "---" at the top is a rule, and single line breaks count. */
  isReply?: boolean | undefined
}

/** Remembered as a whole: a chat draws its messages anew with every word that arrives. */
export const MarkdownDocumentView = memo(
  ({ text, className, isReply = false }: MarkdownDocumentViewProps) => {
    const rested = useRestedText(text)
    const { frontMatter, body } = isReply
      ? { frontMatter: null, body: rested }
      : splitFrontMatter(rested)
    return (
      <div
        dir="auto"
        className={cn('markdown-text document-text', isReply && 'reply-text', className)}
      >
        {frontMatter?.trim() && (
          // biome-ignore lint/security/noDangerouslySetInnerHtml: built from escaped text alone
          <div dangerouslySetInnerHTML={asMarkup(frontMatterHtml(frontMatter))} />
        )}
        <MarkdownParts
          parts={documentParts(body, isReply).map((markdown) => ({ markdown }))}
          render={isReply ? renderReply : renderMarkdownDocument}
        />
      </div>
    )
  },
)
