// Bold text, code, quotes and a table's rows end with a line or paragraph. So the values that stand in
// one get line breaks that markdown doesn't see, and no signs at their ends.

import { BLOCK_BREAK_MARK } from '../text/blocks.ts'
import {
  createVariableLookup,
  extractVariableNames,
  type KnownVariable,
  VARIABLE_TOKEN_RE,
  type VariableMap,
  variableTokenName,
} from '../text/variables.ts'
import { changeParagraphs } from './changeParagraphs.ts'
import { quotedText } from './lineKinds.ts'
import { seal } from './sealedText.ts'
import { readInline } from './textGrammar.ts'
import { isInside, renderedBlocks, verbatimParts } from './verbatim.ts'

/** Right beside the stars of bold text, these would keep them from being any. */
const SIGNS_AT_EDGES = /^(?![*_`~<{|\\&])[\p{P}\p{S}]|(?![*_`~>}|\\])[\p{P}\p{S}]$/gu

const MAY_FORMAT = /[*_`~>|]|^(?: {4}|\t)/

/** The values as they are filled into a text, so that each stays in the format that it stands in. */
export function valuesInFormats(markdown: string, values: VariableMap): VariableMap {
  const lookup = createVariableLookup(values)
  /** With those in their values. */
  function mistakableIn(names: readonly string[]): KnownVariable[] {
    const found = new Set(names.map(lookup).filter((variable) => variable !== undefined))
    for (const { value } of found) {
      for (const name of extractVariableNames(value)) {
        const inner = lookup(name)
        if (inner) found.add(inner)
      }
    }
    return [...found].filter(({ runtime, value }) => !runtime && isMistakable(value))
  }
  if (mistakableIn(extractVariableNames(markdown)).length === 0) return values

  const names: string[] = []
  for (const block of markdown.split(BLOCK_BREAK_MARK)) {
    if (!block.includes('{{')) continue
    changeParagraphs(block, (paragraph) => {
      if (!paragraph.includes('{{') || !MAY_FORMAT.test(paragraph)) return paragraph
      for (const { start, table, end } of renderedBlocks(paragraph)) {
        names.push(...namesInFormats(paragraph.slice(start, table)))
        names.push(...extractVariableNames(paragraph.slice(table, end)))
      }
      return paragraph
    })
  }
  const changed = new Map(values)
  for (const { name, value } of mistakableIn(names)) changed.set(name, inOnePiece(value))
  return changed
}

function isMistakable(value: string): boolean {
  return value.includes('\n') || value.search(SIGNS_AT_EDGES) >= 0
}

function inOnePiece(value: string): string {
  const trimmed = value.replace(/^[ \t]+|[ \t]+$/g, seal)
  const isLink = value.includes('](')
  const edged = isLink ? trimmed : trimmed.replace(SIGNS_AT_EDGES, seal)
  return edged.replace(/\r\n?|\n/g, () => seal('\n'))
}

function namesInFormats(markdown: string): string[] {
  if (quotedText(markdown) !== null) return extractVariableNames(markdown)
  const { text, marks } = readInline(markdown)
  const { code, spans } = verbatimParts(text, false)
  const verbatim = [...code, ...spans]
  return Array.from(text.matchAll(VARIABLE_TOKEN_RE))
    .filter(({ index, 0: token }) => {
      const isBesideStar = /[*_]/.test(text.slice(index - 1, index) + text[index + token.length])
      return marks[index] !== 0 || isBesideStar || isInside(verbatim, index)
    })
    .map(([, inner]) => variableTokenName(inner))
}
