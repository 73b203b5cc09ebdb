import { documentHtml, frontMatterHtml } from './documentMarkdown.ts'
import { splitFrontMatter } from './frontMatter.ts'
import { sanitizeDocumentHtml } from './sanitize.ts'

export function renderMarkdownDocument(text: string): string {
  const { frontMatter, body } = splitFrontMatter(text)
  return (frontMatter?.trim() ? frontMatterHtml(frontMatter) : '') + renderMarkdownReply(body)
}

/** For chat replies, where "---" at the top is a rule. */
export function renderMarkdownReply(markdown: string): string {
  return sanitizeDocumentHtml(documentHtml(markdown))
}
