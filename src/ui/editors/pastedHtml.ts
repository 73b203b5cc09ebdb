// Formatted text from other programs. What the editor has no look of its own for is written
// out as markdown does it: a pasted page would lose its code, and run its table cells together.

/** Whether it comes from a code editor, where the text itself may be markdown. */
export function isSourceText(html: string): boolean {
  const { children } = bodyOf(html)
  const [first] = children
  return (
    children.length === 1 &&
    (first.localName === 'pre' || (first as HTMLElement).style.whiteSpace === 'pre')
  )
}

export function writeOutSigns(html: string): string {
  const body = bodyOf(html)
  for (const heading of body.querySelectorAll('h1, h2, h3, h4, h5, h6')) {
    heading.prepend(`${'#'.repeat(Number(heading.localName[1]))} `)
  }
  for (const block of body.querySelectorAll('pre')) {
    block.textContent = `\`\`\`\n${block.textContent.trimEnd()}\n\`\`\``
  }
  for (const code of body.querySelectorAll('code')) code.textContent = `\`${code.textContent}\``
  // Mails lay out their whole text with tables.
  for (const table of body.querySelectorAll(
    'table:not(:has(table, ul, ol, pre, p ~ p, div ~ div))',
  )) {
    const text = document.createElement('pre')
    text.textContent = tableText(table as HTMLTableElement)
    table.replaceWith(text)
  }
  return body.innerHTML
}

function bodyOf(html: string): HTMLElement {
  return new DOMParser().parseFromString(html, 'text/html').body
}

/** A single column is just lines. */
function tableText(table: HTMLTableElement): string {
  const rows = Array.from(table.rows, ({ cells }) =>
    Array.from(cells, ({ textContent }) => textContent.trim().replace(/\s+/g, ' ')),
  )
  if (rows.every((cells) => cells.length < 2)) return rows.join('\n')
  const lines = rows.map((cells) => `| ${cells.join(' | ')} |`)
  return lines.toSpliced(1, 0, `|${' --- |'.repeat(rows[0].length)}`).join('\n')
}
