import { plainTextToMarkdown } from '../../shared/markdown/pastedText.ts'
import { plainText } from '../../shared/markdown/plainText.ts'
import { splitTextSections } from '../../shared/markdown/textSections.ts'
import { blockHtml } from './blockMarkdown.ts'
import { replyHtml } from './documentMarkdown.ts'
import { rememberCopy } from './lastCopy.ts'
import { sanitizeCopiedHtml } from './sanitize.ts'

/** Puts a text on the clipboard as formatted and as plain text, or as plain text alone. */
export async function copyMarkdownToClipboard(text: string): Promise<void> {
  await copyFormatted(text, markdownToClipboardHtml(text), plainText(text))
}

/**
 * A chat reply keeps its signs where only plain text is taken, and its backslashes also in a block. One with tags that
 * aren't HTML, as prompts have them, is copied as plain text alone: formatted, it would lose them.
 */
export async function copyReplyToClipboard(text: string): Promise<void> {
  const html = sanitizeCopiedHtml(replyHtml(text))
  const shown = html.replaceAll('&lt;', '<').toLowerCase()
  const tags = text.toLowerCase().match(/<[a-z][\w-]*(?=[\s/>])/g) ?? []
  if (tags.every((tag) => shown.includes(tag))) {
    await copyFormatted(plainTextToMarkdown(text), html, text)
  } else await navigator.clipboard.writeText(text)
}

async function copyFormatted(text: string, html: string, plain: string) {
  try {
    await navigator.clipboard.write([
      new ClipboardItem({
        'text/html': new Blob([html], { type: 'text/html' }),
        'text/plain': new Blob([plain], { type: 'text/plain' }),
      }),
    ])
    rememberCopy({ html, text })
  } catch {
    await navigator.clipboard.writeText(plain)
  }
}

function markdownToClipboardHtml(text: string): string {
  return splitTextSections(text, true)
    .map(
      ({ text, blankLines }) =>
        '<p>&nbsp;</p>'.repeat(Math.max(blankLines - 1, 0)) +
        withHardSpaces(sanitizeCopiedHtml(blockHtml(text))),
    )
    .join('')
}

/** Where HTML is pasted, several spaces would be one, one at an end none, and code would lose its indents. */
export function withHardSpaces(html: string): string {
  return html.replace(
    /<pre[\s\S]*?<\/pre>|<[^>]*>|(?<=<(?:br|p)>)[ \t]+|[ \t]{2,}|\t|^ | (?=(?:<\/\w+>)*$)/g,
    (found) => {
      if (found.startsWith('<')) return found
      const width = found.replaceAll('\t', '    ').length
      return width === 1 ? '&nbsp;' : `${'&nbsp;'.repeat(width - 1)} `
    },
  )
}
