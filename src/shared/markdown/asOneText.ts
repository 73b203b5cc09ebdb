import { BLOCK_BREAK_MARK } from '../text/blocks.ts'
import { changeParagraphs } from './changeParagraphs.ts'
import { sealedToMarkdown } from './pastedText.ts'
import { seal, unseal } from './sealedText.ts'
import { withWholeFences } from './textSections.ts'
import { INDENTED_START, isInside, renderedBlocks, tokenSpans, verbatimParts } from './verbatim.ts'
import { readEachBlock } from './writtenText.ts'

/** With more text below, it would be a line break, and a path would lose its last sign. */
const LAST_BACKSLASH = /(?<=(?<!\\)(?:\\\\)*)\\(?=\n+$)/

/**
 * Blocks with break marks between them, as one text that says the same. Indented lines are code where
 * a block begins with them, but not below other text: there, their signs need backslashes.
 */
export function asOneText(composed: string): string {
  const blocks = withWholeFences(composed)
    .split(BLOCK_BREAK_MARK)
    .map((text) => text.replace(LAST_BACKSLASH, seal))
  const said = blocks.map((text) => readEachBlock(text, false)).join('')
  const text = joinBlocks(blocks)
  const saysSame = readEachBlock(text, false) === said
  return saysSame ? text : joinBlocks(blocks.map(escapeLoneBackticks))
}

function joinBlocks([first, ...others]: readonly string[]): string {
  const below = others.map((text) => text.replace(INDENTED_START, sealSigns))
  const text = [first, ...below].join('')
  return unseal(text) === text ? text : sealedToMarkdown(text)
}

/** Two of them in different blocks would make code of all that stands between. */
function escapeLoneBackticks(text: string): string {
  return changeParagraphs(text, (paragraph) =>
    renderedBlocks(paragraph)
      .map(({ start, end }) => {
        const block = paragraph.slice(start, end)
        const { tokens, code, spans } = verbatimParts(block, true)
        const verbatim = [...tokens, ...code, ...spans]
        return block.replace(/(?<!\\)`+/g, (row, index: number) =>
          verbatim.some((span) => span.start <= index && index < span.end)
            ? row
            : row.replaceAll('`', '\\`'),
        )
      })
      .join(''),
  )
}

function sealSigns(code: string): string {
  const tokens = tokenSpans(code)
  return code.replace(/[\\&*_]/g, (sign, index: number) =>
    isInside(tokens, index) ? sign : seal(sign),
  )
}
