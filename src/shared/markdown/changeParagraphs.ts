import type { Token } from 'markdown-it'
import { textGrammar } from './textGrammar.ts'

/**
 * Changes the paragraphs of a text where they stand: the marks and indentation of lists stay in
 * front of each line. `change` gives as many lines as it gets.
 */
export function changeParagraphs(
  markdown: string,
  /** `isEntry`: a list's entry begins with it. */
  change: (paragraph: string, isEntry: boolean) => string,
): string {
  const lines = markdown.split(/\r\n?|\n/)
  const tokens: Token[] = []
  textGrammar.block.parse(lines.join('\n'), textGrammar, {}, tokens)
  for (const [index, { type, map }] of tokens.entries()) {
    if (type !== 'paragraph_open') continue
    const paragraph = tokens[index + 1].content
    const isEntry = tokens[index - 1]?.type === 'list_item_open'
    const changed = change(paragraph, isEntry).split('\n')
    for (const [offset, line] of paragraph.split('\n').entries()) {
      const place = map![0] + offset
      // Half a tab may stand in front of it.
      const own = lines[place].endsWith(line) ? line : line.trimStart()
      const before = lines[place].slice(0, lines[place].length - own.length)
      lines[place] = before + changed[offset].slice(line.length - own.length)
    }
  }
  return lines.join('\n')
}
