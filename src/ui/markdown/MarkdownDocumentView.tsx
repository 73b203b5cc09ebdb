import './markdown.css'
import { memo } from 'react'
import { cn } from '../foundation/controls/cn.ts'
import { renderMarkdownDocument, renderMarkdownReply } from './renderMarkdownDocument.ts'
import { asMarkup } from './sanitize.ts'

interface MarkdownDocumentViewProps {
  text: string
  className?: string | undefined
  /** `false` for a chat reply. */
  frontMatter?: boolean | undefined
}

/** Remembered as a whole: a chat draws its messages anew with every word that arrives. */
export const MarkdownDocumentView = memo(
  ({ text, className, frontMatter = true }: MarkdownDocumentViewProps) => {
    const html = frontMatter ? renderMarkdownDocument(text) : renderMarkdownReply(text)
    return (
      <div
        className={cn('document-text', className)}
        // biome-ignore lint/security/noDangerouslySetInnerHtml: sanitised when it is rendered
        dangerouslySetInnerHTML={asMarkup(html)}
      />
    )
  },
)
