import { BLOCK_BREAK_MARK } from '../text/blocks.ts'
import { changeParagraphs } from './changeParagraphs.ts'
import { tableColumns } from './lineKinds.ts'
import { sealedToMarkdown } from './pastedText.ts'
import { seal, unseal } from './sealedText.ts'
import { textGrammar } from './textGrammar.ts'
import { withWholeFences } from './textSections.ts'
import { isInside, renderedBlocks, tokenSpans, verbatimParts } from './verbatim.ts'
import { readEachBlock } from './writtenText.ts'

/** With more text below, it would be a line break, and a path would lose its last sign. */
const LAST_BACKSLASH = /\\(?=\n+$)(?<=(?<!\\)(?:\\\\)*\\)/

/**
 * Blocks with break marks between them, as one text that says the same. What stands above a block can
 * change how it is read: its code becomes a list's text, and its lone signs meet those of others.
 */
export function asOneText(composed: string): string {
  const blocks = withWholeFences(composed)
    .split(BLOCK_BREAK_MARK)
    .map((text) => text.replace(LAST_BACKSLASH, seal))
    .map(withoutTableAbove)
  const text = blocks.join('')
  const said = linesSaid(blocks)
  const readRight = (text: string) =>
    linesSaid([withoutSeals(text)]).map((line, index) => line === said[index])
  const isRight = readRight(text)
  if (isRight.every(Boolean)) return withoutSeals(text)

  const plainText = blocks.map(withPlainSigns).join('')
  const plainLines = plainText.split('\n')
  const changed = text
    .split('\n')
    .map((line, index) => (isRight[index] ? line : plainLines[index]))
    .join('\n')
  // A sign in a line that reads right may still pair with one in a line that doesn't.
  return withoutSeals(readRight(changed).every(Boolean) ? changed : plainText)
}

function withoutSeals(text: string): string {
  return unseal(text) === text ? text : sealedToMarkdown(text)
}

/** Below a line with bars, a table's border would make a table of both blocks. */
function withoutTableAbove(text: string, index: number, blocks: readonly string[]): string {
  const lastLine = blocks[index - 1]?.trimEnd().split('\n').at(-1) ?? ''
  const [firstLine] = text.split('\n', 1)
  return tableColumns(lastLine, firstLine) > 0 ? text.replace('-', '\\-') : text
}

/** What each line says, both with the signs of its formats and without. */
function linesSaid(blocks: readonly string[]): string[] {
  const [written, plain] = [true, false].map((keepsFormats) =>
    blocks
      .map((text) => readEachBlock(text, keepsFormats))
      .join('')
      .split('\n'),
  )
  return written.map((line, index) => `${line}\n${plain[index]}`)
}

/** Seals the signs that mean nothing in their block, so that they mean nothing below another. */
function withPlainSigns(text: string): string {
  return changeParagraphs(text, (paragraph) =>
    renderedBlocks(paragraph)
      .map(({ start, end }) => escapeLoneBackticks(sealTextSigns(paragraph.slice(start, end))))
      .join(''),
  )
}

function sealTextSigns(markdown: string): string {
  const { children } = textGrammar.parseInline(markdown, {})[0]
  return children!
    .map(({ type, content, markup }) => {
      if (type !== 'text') return markup
      const tokens = tokenSpans(content)
      return content.replace(/[\\&*_]/g, (sign, index: number) =>
        isInside(tokens, index) ? sign : seal(sign),
      )
    })
    .join('')
}

/** Two of them in different blocks would make code of all that stands between. */
function escapeLoneBackticks(block: string): string {
  const { tokens, code, spans } = verbatimParts(block, true)
  const verbatim = [...tokens, ...code, ...spans]
  return block.replace(/(?<!\\)`+/g, (row, index: number) =>
    verbatim.some((span) => span.start <= index && index < span.end)
      ? row
      : row.replaceAll('`', '\\`'),
  )
}
