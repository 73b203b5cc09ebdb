const IMAGE = /!\[[^\]]*\]\([^)]*\)/g
const LINK = /\[([^\]]*)\]\([^)]*\)/g

/** Guides link and show pictures; what is searched and answered keeps only their words. */
export function withoutLinks(markdown: string): string {
  return markdown.replace(IMAGE, '').replace(LINK, '$1')
}

/** A section's markdown as one line of sentences. */
export function plainHelpText(markdown: string): string {
  return withoutLinks(markdown)
    .split('\n')
    .filter((line) => !isTableRule(line))
    .map(plainLine)
    .join(' ')
    .replace(/\s+/g, ' ')
    .trim()
}

function isTableRule(line: string): boolean {
  return line.includes('|') && /^[\s|:-]+$/.test(line)
}

function plainLine(line: string): string {
  const plain = line
    .trim()
    .replace(/^\|\s*/, '')
    .replace(/\s*\|$/, '')
    .replace(/[*_`]/g, '')
    .replace(/^\s*(?:[-+]|\d+\.)\s+/, '')
    .replace(/^#+\s+/, '')
    .replace(/\s*\|\s*/g, ': ')
    .trim()
  return plain === '' || /[.!?:]$/.test(plain) ? plain : `${plain}.`
}
