/**
 * The JSON text form of a standard prompt's composition: an ordered list of blocks,
 * each a reference to a saved block (it has an "id") or a new block in full.
 */

import { isPlainObject } from '../isPlainObject.ts'

export const BLOCKS_CODE_FORMAT = 'blocks/v1'

/** A member that the document leaves out stays out: the block then keeps what it has. */
export type BlocksCodeReference = {
  kind: 'reference'
  id: string
  name?: string
  type?: string
  content?: string
  tags?: string[]
  saveToLibrary?: boolean
  includeName?: boolean
  includeType?: boolean
}

export type BlocksCodeNewBlock = {
  kind: 'new'
  name: string
  type: string
  content: string
  tags: string[]
  saveToLibrary: boolean
  includeName: boolean
  includeType: boolean
}

export type BlocksCodeEntry = BlocksCodeReference | BlocksCodeNewBlock

type BlocksCodeParse = { ok: true; entries: BlocksCodeEntry[] } | { ok: false; message: string }

/** Reads a document; only its first problem is told, and then nothing of it is used. */
export function parseBlocksCode(text: string): BlocksCodeParse {
  try {
    return { ok: true, entries: readDocument(text) }
  } catch (error) {
    if (error instanceof DocumentProblem) return { ok: false, message: error.message }
    throw error
  }
}

/** The blocks that a document names; none where it can't be read. */
export function referencesIn(code: unknown): BlocksCodeReference[] {
  const parsed = typeof code === 'string' ? parseBlocksCode(code) : null
  return parsed?.ok ? parsed.entries.filter((entry) => entry.kind === 'reference') : []
}

type UnknownMembers = {
  place: string
  /** Of the block that the entry refers to; undefined where there is none. */
  id: unknown
  members: Record<string, unknown>
}

/** What reading passes over, in a document that can be read. */
export function unknownMembers(text: string): UnknownMembers[] {
  if (!parseBlocksCode(text).ok) return []
  const {
    brindlewickFormat: _,
    blocks,
    ...members
  } = parseJson(text) as {
    brindlewickFormat: string
    blocks: Record<string, unknown>[]
  }
  const inEntries = blocks.map((entry, index) => ({
    place: placeOf(index),
    id: entry.id,
    members: Object.fromEntries(
      Object.entries(entry).filter(([member]) => !ENTRY_MEMBERS.has(member)),
    ),
  }))
  const all = [{ place: 'The code', id: undefined, members }, ...inEntries]
  return all.filter(({ members }) => Object.keys(members).length > 0)
}

/**
 * What a reference says of its block, if that is enough to make one: where its id can't be used, as in
 * code from another prompt or another person's library, it becomes a new block. Null for less.
 */
export function wordsOfReference({
  name = '',
  type = '',
  content,
  tags = [],
}: BlocksCodeReference): Pick<BlocksCodeNewBlock, 'name' | 'type' | 'content' | 'tags'> | null {
  if (!isFilledText(name) || !isFilledText(type) || content === undefined) return null
  return { name, type, content, tags }
}

class DocumentProblem extends Error {}

const ENTRY_MEMBERS = new Set([
  ...['id', 'name', 'type', 'content', 'tags'],
  ...['saveToBlocksLibrary', 'includeName', 'includeType'],
])

function placeOf(index: number): string {
  return `blocks[${index}]`
}

function readDocument(text: string): BlocksCodeEntry[] {
  const document = parseJson(text)
  if (!isPlainObject(document)) {
    throw new DocumentProblem('Expected a JSON object with "brindlewickFormat" and "blocks".')
  }
  if (document.brindlewickFormat !== BLOCKS_CODE_FORMAT) {
    throw new DocumentProblem(`Expected "brindlewickFormat": "${BLOCKS_CODE_FORMAT}".`)
  }
  if (!Array.isArray(document.blocks)) throw new DocumentProblem('"blocks" must be an array.')
  return document.blocks.map((entry: unknown, index) => readEntry(entry, placeOf(index)))
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch (error) {
    const sent = codeAsSent(text)
    if (sent !== text) return parseJson(sent)
    throw new DocumentProblem(`Invalid JSON: ${error instanceof Error ? error.message : error}`)
  }
}

/** Mail programs make hard spaces of its indentation, and AIs put a fence around code. */
export function codeAsSent(text: string): string {
  return text.replaceAll('\u00A0', ' ').replace(/^\s*```\w*\n([\s\S]*)\n```\s*$/, '$1')
}

function readEntry(entry: unknown, place: string): BlocksCodeEntry {
  if (!isPlainObject(entry)) throw new DocumentProblem(`${place} must be an object.`)
  // An "id" of null is a broken reference, never a new block.
  return Object.hasOwn(entry, 'id') ? readReference(entry, place) : readNewBlock(entry, place)
}

function readReference(entry: Record<string, unknown>, place: string): BlocksCodeReference {
  const { id } = entry
  if (!isFilledText(id)) throw new DocumentProblem(`${place}.id must be a non-empty string.`)
  return withoutAbsent({
    kind: 'reference',
    id,
    name: readOptional(entry, 'name', place, isText, 'a string'),
    type: readOptional(entry, 'type', place, isText, 'a string'),
    content: readOptional(entry, 'content', place, isText, 'a string'),
    ...readShared(entry, place),
  })
}

function readNewBlock(entry: Record<string, unknown>, place: string): BlocksCodeNewBlock {
  const { name, type, content } = entry
  const why = `(required when there's no "id")`
  if (!isFilledText(name))
    throw new DocumentProblem(`${place} is missing a non-empty "name" ${why}.`)
  if (!isFilledText(type))
    throw new DocumentProblem(`${place} is missing a non-empty "type" ${why}.`)
  if (!isText(content)) throw new DocumentProblem(`${place} is missing "content" ${why}.`)
  const {
    tags = [],
    saveToLibrary = false,
    includeName = false,
    includeType = false,
  } = readShared(entry, place)
  return { kind: 'new', name, type, content, tags, saveToLibrary, includeName, includeType }
}

/** The optional members of both kinds of entry. */
function readShared(entry: Record<string, unknown>, place: string) {
  return {
    tags: readOptional(entry, 'tags', place, isTextList, 'an array of strings'),
    saveToLibrary: readOptional(entry, 'saveToBlocksLibrary', place, isBoolean, 'a boolean'),
    includeName: readOptional(entry, 'includeName', place, isBoolean, 'a boolean'),
    includeType: readOptional(entry, 'includeType', place, isBoolean, 'a boolean'),
  }
}

function readOptional<Value>(
  entry: Record<string, unknown>,
  member: string,
  place: string,
  isAllowed: (value: unknown) => value is Value,
  expected: string,
): Value | undefined {
  if (!Object.hasOwn(entry, member)) return undefined
  const value = entry[member]
  if (!isAllowed(value)) throw new DocumentProblem(`${place}.${member} must be ${expected}.`)
  return value
}

function withoutAbsent<Entry extends object>(entry: Entry): Entry {
  const present = Object.entries(entry).filter(([, value]) => value !== undefined)
  return Object.fromEntries(present) as Entry
}

function isText(value: unknown): value is string {
  return typeof value === 'string'
}

function isFilledText(value: unknown): value is string {
  return isText(value) && value.trim() !== ''
}

export function isTextList(value: unknown): value is string[] {
  return Array.isArray(value) && value.every(isText)
}

function isBoolean(value: unknown): value is boolean {
  return typeof value === 'boolean'
}
