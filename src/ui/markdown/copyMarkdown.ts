import { plainText } from '../../shared/markdown/plainText.ts'
import { splitTextSections } from '../../shared/markdown/textSections.ts'
import { writtenText } from '../../shared/markdown/writtenText.ts'
import { blockHtml } from './blockMarkdown.ts'
import { blockTextOf, replyHtml } from './documentMarkdown.ts'
import { type Copy, rememberCopy } from './lastCopy.ts'
import { sanitizeCopiedHtml } from './sanitize.ts'

/** Puts a text on the clipboard as formatted and as plain text, or as plain text alone. */
export async function copyMarkdownToClipboard(text: string): Promise<void> {
  const html = markdownToClipboardHtml(text)
  await copyFormatted({ html, text, written: writtenText(text) }, plainText(text))
}

/** Where only plain text is taken, it is what the model wrote, letter by letter: it may be a command. */
export async function copyReplyToClipboard(written: string): Promise<void> {
  const html = withHardSpaces(sanitizeCopiedHtml(replyHtml(written)))
  await copyFormatted({ html, text: blockTextOf(written), written }, written)
}

/** As it is written, but in a block it says what it is shown as. */
export async function copyDocumentToClipboard(written: string): Promise<void> {
  await navigator.clipboard.writeText(written)
  rememberCopy({ html: '', text: blockTextOf(written), written })
}

async function copyFormatted(copy: Copy, plain: string) {
  try {
    await navigator.clipboard.write([
      new ClipboardItem({
        'text/html': new Blob([copy.html], { type: 'text/html' }),
        'text/plain': new Blob([plain], { type: 'text/plain' }),
      }),
    ])
    rememberCopy(copy)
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

const TABBED_LINES = /(?:^|(?<=<br>))(?:(?:(?!<br>)[^\t])*\t.*?(?:<br>|$)){2,}/gs

/** Lines with tabs, as the rows of a spreadsheet that was filled in, keep their columns. */
function withColumns(html: string): string {
  if (!html.includes('\t')) return html
  return html.replace(/<p>(.*?)<\/p>/gs, (_, text: string) =>
    `<p>${text.replace(TABBED_LINES, tableOf)}</p>`.replaceAll('<p></p>', ''),
  )
}

function tableOf(lines: string): string {
  const texts = lines.replace(/<br>$/, '').split('<br>')
  const isWhole = (cells: string[][]) => cells.every(({ length }) => length === cells[0]!.length)
  // Who aligns words by hand puts as many tabs as that takes.
  const rows = ['\t', /\t+/].map((tabs) => texts.map((text) => text.split(tabs))).find(isWhole)
  const isIndented = rows?.every(([first]) => first!.trim() === '')
  const isCut = rows?.flat().some((cell) => cell.split(/<\w/).length !== cell.split('</').length)
  if (!rows || isIndented || isCut) return lines
  const written = rows.map((row) => `<tr>${row.map((cell) => `<td>${cell}</td>`).join('')}</tr>`)
  return `</p><table cellpadding="4"><tbody>${written.join('')}</tbody></table><p>`
}

/** Where HTML is pasted, several spaces would be one, one at an end none, and code would lose its indents. */
export function withHardSpaces(html: string): string {
  return withColumns(html).replace(
    /<pre[\s\S]*?<\/pre>|<[^>]*>|(?<=<(?:br|p)>)[ \t]+|[ \t]{2,}|\t|^ | (?=(?:<\/\w+>)*$)/g,
    (found) => {
      if (found.startsWith('<')) return found
      const width = found.replaceAll('\t', '    ').length
      return width === 1 ? '&nbsp;' : `${'&nbsp;'.repeat(width - 1)} `
    },
  )
}
