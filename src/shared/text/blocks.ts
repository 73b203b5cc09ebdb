/**
 * How a dynamic prompt's blocks become its text: each block tidied, under an optional
 * header line with its type or name, the pieces set apart by line breaks.
 */

import type { Block, BlockRef } from '../items.ts'
import { sealPlainSigns } from '../markdown/pastedText.ts'
import { stripComments } from './comments.ts'

export type BlockFormat = { blockHeaderMarker: string; blankLinesBetweenBlocks: number }

export const DEFAULT_BLOCK_FORMAT: Readonly<BlockFormat> = {
  blockHeaderMarker: '###',
  blankLinesBetweenBlocks: 1,
}
export const BLOCK_HEADER_MARKER_MAX_LENGTH = 10
export const BLANK_LINES_MIN = 1
export const BLANK_LINES_MAX = 3

/** Invisible in a preview's text: a block begins here. Never part of a stored text. */
export const BLOCK_BREAK_MARK = '\uFDD0'

/** The format as the settings store it; unusable values fall back to their defaults. */
type ComposeOptions = {
  blockHeaderMarker?: unknown
  blankLinesBetweenBlocks?: unknown
  blockBreakMarks?: boolean
}

export type ComposeBlock = Pick<Block, 'type' | 'name' | 'content'> &
  Pick<BlockRef, 'includeName' | 'includeType'>

/**
 * What stands in the place of a block that can't be used. Its last name is empty where nobody knows
 * it any more, and null where the block isn't deleted but out of reach.
 */
export function missingBlock(lastName: string | null): ComposeBlock {
  const removed = lastName ? `[Block removed: ${lastName}]` : '[Block removed]'
  const content = lastName === null ? '[Block unavailable]' : removed
  return { content, type: '', name: '', includeName: false, includeType: false }
}

/** Why a marker can't be used at all, or null. */
export function headerMarkerProblem(value: unknown): string | null {
  const marker = typeof value === 'string' ? value.trim() : ''
  if (marker === '') {
    return `Enter a marker, or choose Reset to go back to ${DEFAULT_BLOCK_FORMAT.blockHeaderMarker}.`
  }
  if (/[\s\0-\x1f]/.test(marker)) {
    return 'Use characters only, with no spaces, for example *** or ===.'
  }
  if (marker.length > BLOCK_HEADER_MARKER_MAX_LENGTH) {
    return `Keep the marker to ${BLOCK_HEADER_MARKER_MAX_LENGTH} characters or fewer.`
  }
  if (/[{}]/.test(marker)) return 'Leave out { and }, which prompts use for variables.'
  return null
}

/** Why a marker can't be newly chosen; one that is in use already only has to be usable. */
export function newHeaderMarkerProblem(value: unknown): string | null {
  const problem = headerMarkerProblem(value)
  if (problem !== null) return problem
  if (/^([-+*]|>.*|\d{1,9}[.)])$/.test(String(value).trim())) {
    return 'This marker would turn the header line into a list or a quote. Choose another, such as ### or ===.'
  }
  return null
}

function normalizeHeaderMarker(value: unknown): string {
  return typeof value === 'string' && headerMarkerProblem(value) === null
    ? value.trim()
    : DEFAULT_BLOCK_FORMAT.blockHeaderMarker
}

function normalizeBlankLines(value: unknown): number {
  const isAllowed =
    Number.isInteger(value) && Number(value) >= BLANK_LINES_MIN && Number(value) <= BLANK_LINES_MAX
  return isAllowed ? Number(value) : DEFAULT_BLOCK_FORMAT.blankLinesBetweenBlocks
}

export function normalizeBlockFormat(settings: ComposeOptions): BlockFormat {
  return {
    blockHeaderMarker: normalizeHeaderMarker(settings.blockHeaderMarker),
    blankLinesBetweenBlocks: normalizeBlankLines(settings.blankLinesBetweenBlocks),
  }
}

/** The header line, or null for a block that shows neither its type nor its name. */
export function renderHeader(marker: string, block: ComposeBlock): string | null {
  const shown: string[] = []
  if (block.includeType) shown.push(block.type.toUpperCase())
  if (block.includeName) shown.push(block.name)
  return shown.length > 0 ? `${marker} ${shown.join(': ')} ${marker}` : null
}

/** What stands before a piece: a block without a header goes on right below the one above. */
function blockSeparator(
  hasHeader: boolean,
  format: BlockFormat,
  options: ComposeOptions = {},
): string {
  const lineFeeds = hasHeader ? '\n'.repeat(format.blankLinesBetweenBlocks + 1) : '\n'
  return options.blockBreakMarks ? lineFeeds + BLOCK_BREAK_MARK : lineFeeds
}

const FENCE_LINE = /^ {0,3}(`{3,}|~{3,})/

/** Drops blank lines at both ends and keeps one of each run, but leaves fenced code alone. */
export function tidyBlockContent(content: string): string {
  if (!content.includes('\n')) return isBlank(content) ? '' : content

  const kept: string[] = []
  let fence: string | null = null
  let afterBlank = true
  for (const line of content.split('\n')) {
    const run = FENCE_LINE.exec(line)?.[1]
    if (fence === null && isBlank(line)) {
      if (!afterBlank) kept.push(line.endsWith('\r') ? '\r' : '')
      afterBlank = true
      continue
    }
    kept.push(line)
    afterBlank = false
    if (fence === null) fence = run ?? null
    else if (run?.startsWith(fence)) fence = null
  }
  while (kept.length > 0 && isBlank(kept[kept.length - 1])) kept.pop()
  return kept.join('\n').replace(/\r$/, '')
}

/**
 * The blocks as one text, comments kept: the text that is saved. With marks it is made to be read
 * as markdown, which a name is not.
 */
export function composePromptText(
  blocks: readonly ComposeBlock[],
  options: ComposeOptions = {},
): string {
  const format = normalizeBlockFormat(options)
  let text = ''
  let isFirst = true
  for (const block of blocks) {
    const name = options.blockBreakMarks ? sealPlainSigns(block.name) : block.name
    const header = renderHeader(format.blockHeaderMarker, { ...block, name })
    const content = tidyBlockContent(block.content)
    if (header === null && content === '') continue
    if (!isFirst) text += blockSeparator(header !== null, format, options)
    text += header === null ? content : `${header}\n${content}`
    isFirst = false
  }
  return text
}

/** The blocks as one text without comments: the text that is resolved, shown and graded. */
export function composeRenderedText(
  blocks: readonly ComposeBlock[],
  options: ComposeOptions = {},
): string {
  return composePromptText(
    blocks.map((block) => ({ ...block, content: stripComments(block.content) })),
    options,
  )
}

/**
 * The text of the chosen blocks alone, each under the header that the prompt gives it. One that the
 * prompt uses twice may have two; given once, it has the last.
 */
export function composeSelectedBlocksText(
  blocks: readonly Pick<Block, 'id' | 'type' | 'name' | 'content'>[],
  blockRefs: readonly BlockRef[],
  chosenIds: ReadonlySet<string>,
  options: ComposeOptions = {},
): string {
  const refs = Map.groupBy(blockRefs, (ref) => ref.blockId)
  const chosen = blocks
    .filter((block) => chosenIds.has(block.id))
    .toReversed()
    .map(({ id, type, name, content }) => {
      const { includeName = false, includeType = false } = refs.get(id)?.pop() ?? {}
      return { type, name, content, includeName, includeType }
    })
  return composeRenderedText(chosen.toReversed(), options)
}

export type CharLimitStatus = { limit: number; characters: number; over: number }

/** How far a text exceeds a prompt's character limit; null when it doesn't. */
export function charLimitStatus(text: string, limit: number | null): CharLimitStatus | null {
  if (limit === null || limit <= 0 || text.length <= limit) return null
  return { limit, characters: text.length, over: text.length - limit }
}

function isBlank(text: string): boolean {
  return text.trim() === ''
}
