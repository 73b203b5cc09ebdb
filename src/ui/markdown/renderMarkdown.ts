import { blockHtml } from './blockMarkdown.ts'
import { sanitizeBlockHtml } from './sanitize.ts'
import { splitTextSections } from './textSections.ts'

const SECTION_GAP_REM = 1.5

/** The HTML that shows block or prompt text, each of its sections in a division of its own. */
export function renderMarkdown(text: string, { keepBlankLines = false } = {}): string {
  const sections = splitTextSections(text, keepBlankLines)
  if (sections.length === 1) return sanitizedHtml(sections[0].text)
  return sections
    .map(({ text, blankLines }) => {
      const gap = blankLines > 0 ? ` style="margin-top:${blankLines * SECTION_GAP_REM}rem"` : ''
      return `<div data-block-section${gap}>${sanitizedHtml(text)}</div>`
    })
    .join('')
}

export function sanitizedHtml(text: string): string {
  return sanitizeBlockHtml(blockHtml(text))
}
