/** The number of Unicode code points of a text. */
export function charCount(text: string): number {
  let count = 0
  for (let at = 0; at < text.length; at += 1) {
    // A code point above 0xffff fills two places of the string, so the second is skipped: '😀a' has
    // length 3 and counts 2.
    if (text.codePointAt(at)! > 0xffff) at += 1
    count += 1
  }
  return count
}

export function skillCounts(text: string): { characters: number; lines: number } {
  // Splitting an empty text gives one piece, which would count as a line.
  if (text === '') return { characters: 0, lines: 0 }
  // A final line break starts no new line: 'a\nb\n' splits into three pieces and counts 2 lines.
  const pieces = text.split('\n').length
  return { characters: charCount(text), lines: text.endsWith('\n') ? pieces - 1 : pieces }
}
