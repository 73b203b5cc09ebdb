import { useCopied } from '../foundation/useCopied.ts'
import { copyDocumentToClipboard } from '../markdown/copyMarkdown.ts'
import { downloadMarkdown } from './markdownFile.ts'

/** Copies and saves a document as the markdown that it is. */
export function useMarkdownDocumentActions() {
  const { copied, showCopied } = useCopied()
  return {
    copied,
    copy: (text: string) => copyDocumentToClipboard(text).then(showCopied, () => {}),
    download: downloadMarkdown,
  }
}
