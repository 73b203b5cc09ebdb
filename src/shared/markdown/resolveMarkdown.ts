import { BLOCK_BREAK_MARK } from '../text/blocks.ts'
import {
  createVariableLookup,
  extractVariableNames,
  type KnownVariable,
  type ResolvedText,
  type RuntimeAnswers,
  resolveVariables,
  VARIABLE_TOKEN_RE,
  type VariableMap,
  variableTokenName,
} from '../text/variables.ts'
import { changeParagraphs } from './changeParagraphs.ts'
import { quotedText } from './lineKinds.ts'
import { sealPlainSigns } from './pastedText.ts'
import { seal } from './sealedText.ts'
import { readInline } from './textGrammar.ts'
import { isInside, renderedBlocks, verbatimParts } from './verbatim.ts'
import { writtenText } from './writtenText.ts'

/**
 * A stored text as it reads once it is used. Values come in after it was read: they are typed in
 * plain boxes, so no backslash in them is ours. Its preview is markdown, in which they are sealed.
 */
export function resolveMarkdown(
  markdown: string,
  variables: VariableMap,
  answers?: RuntimeAnswers,
): ResolvedText {
  const { text, template } = resolveVariables(
    markdown,
    inFormats(markdown, sealedValues(variables)),
  )
  return {
    ...resolveVariables(writtenText(markdown), variables, answers),
    preview: { text, ...(template && { template }) },
  }
}

const sealed = new WeakMap<VariableMap, VariableMap>()

/** What is asked each time is sealed once it is answered. */
function sealedValues(variables: VariableMap): VariableMap {
  const known = sealed.get(variables)
  if (known) return known
  const values: VariableMap = new Map()
  for (const [name, variable] of variables) {
    if (typeof variable === 'string') values.set(name, sealValue(variable))
    else if (variable.runtime) values.set(name, variable)
    else values.set(name, { ...variable, value: sealValue(variable.value) })
  }
  sealed.set(variables, values)
  return values
}

/**
 * A variable's value in markdown. Stars right beside a space mean nothing, but a value may begin or
 * end with one. Several lines may be a list or code, which ends with its last line break.
 */
export function sealValue(value: string): string {
  if (value === '') return seal('')
  const sealed = sealPlainSigns(value)
  return value.trim().includes('\n') ? sealed : sealed.replace(/^[ \t]+|\s+$/g, seal)
}

/** Right beside the stars of bold text, these would keep them from being any. */
const SIGNS_AT_EDGES = /^(?![*_`~<{|\\&])[\p{P}\p{S}]|(?![*_`~>}|\\])[\p{P}\p{S}]$/gu

const MAY_FORMAT = /[*_`~>|]|^(?: {4}|\t)/

function isMistakable(value: string): boolean {
  return value.includes('\n') || value.search(SIGNS_AT_EDGES) >= 0
}

/**
 * Bold text, code, quotes and a table's rows end with a line or paragraph. So the values that stand
 * in one get line breaks that markdown doesn't see, and no signs at their ends.
 */
function inFormats(markdown: string, values: VariableMap): VariableMap {
  const lookup = createVariableLookup(values)
  function withInner(names: readonly string[]): KnownVariable[] {
    const found = new Set(names.map(lookup).filter((variable) => variable !== undefined))
    for (const { value } of found) {
      for (const name of extractVariableNames(value)) {
        const inner = lookup(name)
        if (inner) found.add(inner)
      }
    }
    return [...found].filter(({ runtime, value }) => !runtime && isMistakable(value))
  }
  if (withInner(extractVariableNames(markdown)).length === 0) return values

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
  for (const { name, value } of withInner(names)) {
    const inner = value.includes('](') ? value : value.replace(SIGNS_AT_EDGES, seal)
    changed.set(
      name,
      inner.replace(/\r\n?|\n/g, () => seal('\n')),
    )
  }
  return changed
}

function namesInFormats(markdown: string): string[] {
  if (quotedText(markdown) !== null) return extractVariableNames(markdown)
  const { text, marks } = readInline(markdown)
  const { code, spans } = verbatimParts(text, false)
  const verbatim = [...code, ...spans]
  return Array.from(text.matchAll(VARIABLE_TOKEN_RE))
    .filter(({ index }) => marks[index] !== 0 || isInside(verbatim, index))
    .map(([, inner]) => variableTokenName(inner))
}
