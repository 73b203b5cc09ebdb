import { markdownToPlainText } from './plainText.ts'
import { renderMarkdown } from './renderMarkdown.ts'
import { splitTextSections } from './textSections.ts'

/** Puts a text on the clipboard as formatted and as plain text, or as plain text alone. */
export async function copyMarkdownToClipboard(text: string): Promise<void> {
  const plain = markdownToPlainText(text)
  try {
    await navigator.clipboard.write([
      new ClipboardItem({
        'text/html': new Blob([markdownToClipboardHtml(text)], { type: 'text/html' }),
        'text/plain': new Blob([plain], { type: 'text/plain' }),
      }),
    ])
  } catch {
    await navigator.clipboard.writeText(plain)
  }
}

function markdownToClipboardHtml(text: string): string {
  return splitTextSections(text, true)
    .map(
      ({ text, blankLines }) =>
        '<p>&nbsp;</p>'.repeat(Math.max(blankLines - 1, 0)) + renderMarkdown(text),
    )
    .join('')
}
