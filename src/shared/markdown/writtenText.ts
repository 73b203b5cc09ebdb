// What a stored text says to somebody who reads it as text, be it a person or an AI. Each line
// stays as it was written, with its numbers, marks and indentation. Only the backslashes go that
// keep a typed sign from being a format.

import type { Token } from 'markdown-it'
import { BLOCK_BREAK_MARK } from '../text/blocks.ts'
import { changeParagraphs } from './changeParagraphs.ts'
import { endsBlock, quotedText } from './lineKinds.ts'
import { SEALED, seal, unseal } from './sealedText.ts'
import { textGrammar } from './textGrammar.ts'
import { renderedBlocks } from './verbatim.ts'

/** With the signs of its formats, which an AI knows how to read. */
export function writtenText(markdown: string): string {
  return readEachBlock(markdown, true)
}

/** Without formats, bold and italic lose their signs, and tasks have boxes. */
export function readEachBlock(markdown: string, keepsFormats: boolean): string {
  return unseal(
    markdown
      .split(BLOCK_BREAK_MARK) // no markdown runs from one block into the next
      .map((text) => readBlock(text, keepsFormats))
      .join(''),
  )
}

function readBlock(markdown: string, keepsFormats: boolean): string {
  const differs = keepsFormats ? /[\\&\uFDE0]/ : /[\\&*_[\uFDE0]/
  if (!differs.test(markdown)) return markdown
  return changeParagraphs(markdown, (paragraph, isEntry) =>
    differs.test(paragraph) ? readParagraph(paragraph, keepsFormats, isEntry) : paragraph,
  )
}

function readParagraph(paragraph: string, keepsFormats: boolean, isEntry: boolean): string {
  const text = renderedBlocks(paragraph)
    .map(({ start, table, end }) => {
      const [first] = paragraph.slice(start, end).split('\n', 1)
      const keepsSigns = keepsFormats || endsBlock(first) || quotedText(first) !== null
      const above = readInlines(paragraph.slice(start, table), keepsSigns)
      return above + readTable(paragraph.slice(table, end))
    })
    .join('')
  if (keepsFormats || !isEntry || !TASK_BOX.test(paragraph)) return text
  return taskBox(text[1] !== ' ') + text.slice(4)
}

const TASK_BOX = /^\[[ xX]\] +\S/

export function taskBox(isTicked: boolean): string {
  return isTicked ? '☑ ' : '☐ '
}

/** In a table, a backslash keeps a bar from being a border, and a line break is a tag. */
function readTable(rows: string): string {
  const inCell: Record<string, string> = { [seal('\n')]: '<br>', [seal('|')]: '\\|' }
  return readInlines(rows, true, '|').replace(SEALED, (sign) => inCell[sign] ?? sign)
}

function readInlines(markdown: string, keepsFormats: boolean, escaped = ''): string {
  const tokens: Token[] = []
  textGrammar.inline.parse(markdown, textGrammar, {}, tokens)
  return tokens
    .map(({ type, content, markup }) => {
      if (type === 'text') return content
      if (type === 'text_special') return content === escaped ? markup : content
      return keepsFormats ? markup : ''
    })
    .join('')
}
