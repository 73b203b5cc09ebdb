// Markdown as sanitised HTML: block and prompt text one way, documents and chat replies another.

import { blockHtml } from './blockMarkdown.ts'
import { documentHtml, replyHtml } from './documentMarkdown.ts'
import { sanitizeBlockHtml, sanitizeDocumentHtml } from './sanitize.ts'

export function renderMarkdown(markdown: string): string {
  return sanitizeBlockHtml(blockHtml(markdown))
}

export function renderMarkdownDocument(markdown: string): string {
  return sanitizeDocumentHtml(documentHtml(markdown))
}

export function renderReply(markdown: string): string {
  return sanitizeDocumentHtml(replyHtml(markdown))
}
