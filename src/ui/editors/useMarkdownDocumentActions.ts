import { useCopied } from '../foundation/useCopied.ts'
import { downloadMarkdown } from './markdownFile.ts'

/** Copies and saves a document as the markdown that it is. */
export function useMarkdownDocumentActions() {
  const { copied, copyText } = useCopied()
  return {
    copied,
    copy: copyText,
    download: downloadMarkdown,
  }
}
