// The block of keys and values at the top of a document, between "---" lines.

interface FrontMatterEntry {
  key: string
  /** May have several lines. */
  value: string
}

const TOP_LEVEL_KEY = /^([\p{L}\p{N}_][\p{L}\p{N}_. -]*):(?:\s+(.*))?$/su
const OPENING_LINE = /^\uFEFF?---[ \t]*\r?\n/
const CLOSING_LINE = /^(?:---|\.\.\.)[ \t]*\r?(?:\n|$)/m

export function splitFrontMatter(text: string): { frontMatter: string | null; body: string } {
  const none = { frontMatter: null, body: text }
  const opening = OPENING_LINE.exec(text)?.[0]
  if (!opening) return none
  const rest = text.slice(opening.length)
  const closing = CLOSING_LINE.exec(rest)
  if (!closing) return none

  const frontMatter = rest.slice(0, closing.index).replace(/\r?\n$/, '')
  const firstLine = frontMatter.split(/\r?\n/).find((line) => line.trim() !== '')
  if (firstLine !== undefined && !TOP_LEVEL_KEY.test(firstLine)) return none
  return { frontMatter, body: rest.slice(closing.index + closing[0].length) }
}

/** Null when the text isn't simply keys and values; it is then shown as it is. */
export function parseFrontMatterEntries(frontMatter: string): FrontMatterEntry[] | null {
  const entries: { key: string; lines: string[] }[] = []
  for (const line of frontMatter.split(/\r?\n/)) {
    const entry = entries.at(-1)
    if (line.trim() === '') {
      entry?.lines.push('')
    } else if (/^(?:\s|- )/.test(line)) {
      if (!entry) return null
      entry.lines.push(line.trim())
    } else if (!line.startsWith('#')) {
      const [, key, value = ''] = TOP_LEVEL_KEY.exec(line) ?? []
      if (key === undefined) return null
      entries.push({ key: key.trim(), lines: [value.trim()] })
    }
  }
  if (entries.length === 0) return null
  return entries.map(({ key, lines }) => ({ key, value: joinValue(lines) }))
}

function joinValue([first, ...rest]: string[]): string {
  const lines = /^[>|][+-]?$/.test(first) ? rest : [first, ...rest]
  return lines
    .join('\n')
    .replace(/^\n+|\n+$/g, '')
    .replace(/\n{3,}/g, '\n\n')
}
