import { isPlainObject } from '../../isPlainObject.ts'
import { parseJson } from '../../json/parseJson.ts'
import { textsOf } from '../../json/textsOf.ts'
import { MAX_READ_AT_ONCE } from '../../libraries.ts'
import { changedMeanwhile } from '../../saves/changedMeanwhile.ts'
import { sameValue } from '../../saves/sameValue.ts'
import { settleSave } from '../../saves/settleSave.ts'
import { pathSegment } from '../../schemas/ids.ts'
import { referencesIn } from '../../text/blocksCode.ts'
import { argumentsOf } from '../words/arguments.ts'
import { assertNothingElse, noteOnOthers, ownFields } from './otherFields.ts'
import { noteOnUnfilled } from './promptOutput.ts'
import {
  type ApiRequest,
  type ByteRequest,
  isEmpty,
  itemPath,
  type LibraryTool,
  LibraryToolError,
  runLibraryTool,
  type ToolResult,
} from './tool.ts'

type Fields = Readonly<Record<string, unknown>>

/**
 * What a chat, or an AI app, was last told of each item. Its changes say that they began from there,
 * and the library refuses those that would replace what the model hasn't read.
 */
export class GivenItems {
  readonly #items = new Map<string, Fields>()
  /** For a small model, whose answers are cut: whether it has read an item to its end. */
  readonly #isReadWhole = new Map<unknown, boolean>()
  /** How many changes the chat, or AI app, has begun to make. */
  changes = 0

  /** `given`: what a small model got of an answer. */
  noteRead(answer: string, given: string) {
    const items = itemsIn(parseJson(answer))
    for (const item of items) {
      const isWhole = given.includes(JSON.stringify(item))
      // A long list that leaves it out takes nothing from what was read before.
      if (isWhole || items.length === 1 || !this.#isReadWhole.has(item.id)) {
        this.#isReadWhole.set(item.id, isWhole)
      }
    }
  }

  /** Whether a call would put a text in the place of one that the model has read only in part. */
  losesUnread(input: unknown): boolean {
    const { id, content, value, skillMd } = argumentsOf(input)
    return this.#isReadWhole.get(id) === false && (content ?? value ?? skillMd) !== undefined
  }

  item(id: string): Fields | undefined {
    return this.#items.get(id)
  }

  /** A call knows what was told before it was made: an answer that comes later is none that it began from. */
  begin(tool: LibraryTool, input: unknown, request: ApiRequest): ToolCall {
    return new ToolCall(tool, input, request, this)
  }

  note(item: unknown) {
    if (!isPlainObject(item) || typeof item.id !== 'string') return
    // The answer to a saved Skill only counts its files.
    const isTold = ([field, value]: [string, unknown]) =>
      value !== undefined && (field !== 'files' || Array.isArray(value))
    this.#items.set(item.id, {
      ...this.#items.get(item.id),
      // Who is told the save mode is told all of the content: there is none that isn't named.
      ...('saveMode' in item && { staticText: undefined, blockRefs: undefined }),
      ...Object.fromEntries(Object.entries(item).filter(isTold)),
    })
  }

  /** Where it has itself put items, with what hangs on them. */
  noteMove(ids: readonly unknown[], libraryId: unknown) {
    for (const [key, item] of this.#items) {
      const { id, entityId, scopedToPromptId } = item
      const isMoved = [id, entityId, scopedToPromptId].some((part) => ids.includes(part))
      if (isMoved) this.#items.set(key, { ...item, libraryId })
    }
  }
}

export class ToolCall {
  readonly #tool: LibraryTool
  readonly #input: unknown
  readonly #send: ApiRequest
  readonly #given: GivenItems
  readonly #known: ReadonlyMap<string, Fields | undefined>
  readonly #changesBefore: number
  readonly #answers = new Map<string, Promise<unknown>>()
  /** What the call itself has read, for its card or its tool. */
  readonly #read = new Map<string, Fields>()
  /** The person has read that, and allowed the change. */
  #hasCard = false

  constructor(tool: LibraryTool, input: unknown, request: ApiRequest, given: GivenItems) {
    this.#tool = tool
    this.#input = input
    this.#send = request
    this.#given = given
    this.#changesBefore = given.changes
    this.#known = new Map(idsIn(input).map((id) => [id, given.item(id)]))
  }

  readonly shown = new Map<string, Promise<string | null>>()

  /** What the model was told of an item, or nothing. */
  known = (id: string): Fields | null => this.#known.get(id) ?? null

  /** What stood there before the change, also where the model was told something older. */
  before = (id: string): Fields | null => this.#read.get(id) ?? this.known(id)

  /** Whether the chat has changed nothing else since, with a card of its own. */
  get isAlone(): boolean {
    return this.#given.changes === this.#changesBefore
  }

  /** Fails where the tool itself refuses the call: nobody needs to be asked about that. */
  async tryOut() {
    this.#hasCard = true
    const request: ApiRequest = async (path, init) => {
      if (init) throw new Error('This far, and no further.')
      return this.request(path)
    }
    const tool = this.#tool
    const result = await tool.run(ownFields(tool, this.#input), request).catch((error) => {
      if (error instanceof LibraryToolError) throw error
    })
    if (result?.isError) throw new LibraryToolError(400, result.text)
  }

  request: ApiRequest = async (path, init) => {
    if (init) return this.#change(path, init)
    // The tool goes on from what its card has shown, whatever has come since.
    const answer = this.#answers.get(path) ?? this.#send(path)
    this.#answers.set(path, answer)
    for (const item of itemsIn(await answer)) {
      const id = String(item.id)
      // As it was read first; a list says less of it.
      if (this.#known.has(id)) this.#read.set(id, { ...item, ...this.#read.get(id) })
    }
    return answer
  }

  async #change(path: string, init: { method: string; body?: string }): Promise<unknown> {
    if (init.method === 'DELETE' && GONE_FOR_GOOD.test(path)) await this.#assertRead(path)
    const body = argumentsOf(parseJson(init.body ?? ''))
    const changed = changedItem(path, init.method)
    const id = changed && idIn(changed)
    const began = changed ? await this.#began(changed, body) : {}
    const named = referencesIn(body.code).map((block) => ({ blockId: block.id }))
    const before = await this.#wordsLeftOut(body, { id, blockRefs: named })
    const sent = changed ? JSON.stringify({ ...body, began }) : init.body
    const answer = await this.#send(path, { ...init, body: sent })

    // The model knows how its change was stored, but not what others have changed beside it.
    const saved = argumentsOf(answer)
    const stored = Object.entries(saved).filter(([field]) => field in body)
    if (id !== null) this.#given.note({ ...Object.fromEntries(stored), id })
    for (const item of await this.#wordsLeftOut(body, saved)) {
      const was = before.find(({ id }) => id === item.id) ?? {}
      const told = item.id === id ? began : argumentsOf(began.blocks)[String(item.id)]
      const { patch } = settleSave({ ...item, began: was }, argumentsOf(told))
      this.#given.note({ ...patch, id: item.id })
    }
    const [, movedId] = MOVE.exec(path) ?? []
    if (movedId !== undefined) {
      const along = itemsIn(saved.movedBlocks).map((block) => block.id)
      this.#given.noteMove([decodeURIComponent(movedId), ...along], body.libraryId)
    }
    return answer
  }

  /** What the answer to a save doesn't tell: the text and files of a Skill, and the words of blocks in code. */
  async #wordsLeftOut(
    { skillMd, files, code }: Fields,
    { id, blockRefs }: Fields,
  ): Promise<Fields[]> {
    const isSkill = (skillMd ?? files) !== undefined && typeof id === 'string'
    const paths = isSkill ? [itemPath('prompt', id), `/skills/${pathSegment(id)}`] : []
    const forms = await Promise.all(paths.map(this.#quietly))
    const blocks = code === undefined ? [] : await this.#blocksOf(blockRefs)
    return itemsIn([Object.assign({}, ...forms), ...blocks])
  }

  async #blocksOf(blockRefs: unknown): Promise<Fields[]> {
    if (!Array.isArray(blockRefs)) return []
    const ids = textsOf(blockRefs.map((reference) => argumentsOf(reference).blockId))
    if (ids.length === 0) return []
    const query = ids.slice(0, MAX_READ_AT_ONCE).map((id) => `ids=${encodeURIComponent(id)}`)
    return itemsIn(await this.#quietly(`/blocks?${query.join('&')}`))
  }

  #quietly = (path: string) => this.#send(path).catch(() => null)

  async run(bytes?: ByteRequest): Promise<ToolResult> {
    const tool = this.#tool
    const isReading = tool.access === 'read'
    if (!isReading) this.#given.changes += 1
    const run: LibraryTool['run'] = async (input, ...means) => {
      if (!isReading) await assertNothingElse(tool, input, this)
      return tool.run(ownFields(tool, input), ...means)
    }
    const result = await runLibraryTool({ ...tool, run }, this.#input, this.request, bytes)
    const answer = parseJson(result.text)
    if (result.isError) return result
    if (isReading) await this.#noteOtherForm(answer)
    for (const item of itemsIn(answer)) this.#given.note(item)
    this.#given.note(presentVersion(answer))
    const note = isReading ? noteOnOthers(tool, this.#input, this) : noteOnUnfilled(answer)
    return note ? { ...result, note: [result.note ?? [], note].flat().join('\n') } : result
  }

  /** Who reads a prompt in another form, such as its SKILL.md, has read its content, and the words of its blocks. */
  async #noteOtherForm(answer: unknown) {
    const { text, skillMd, needsInput } = argumentsOf(answer)
    if (needsInput !== undefined) return
    for (const { name, description, tags: _, ...content } of this.#read.values()) {
      const isText = (text ?? skillMd) !== undefined
      const blocks = isText ? await this.#blocksOf(content.blockRefs) : []
      const labels = skillMd === undefined ? {} : { name, description }
      for (const item of [{ ...content, ...labels }, ...blocks]) this.#given.note(item)
    }
  }

  /** For what nobody could bring back: whatever is written there has been read. */
  async #assertRead(path: string) {
    const id = idIn(path) ?? ''
    const read = this.#hasCard ? this.#read.get(id) : this.known(id)
    const stored = argumentsOf(await this.#send(path))
    if (this.#saysWhen(stored)) return
    const unread = Object.entries(stored).filter(
      ([field, now]) => WRITTEN.has(field) && !isEmpty(now) && !sameValue(now, read?.[field]),
    )
    if (unread.length > 0) {
      throw new LibraryToolError(409, changedMeanwhile(Object.fromEntries(unread)))
    }
  }

  /** Who sends along when it was changed last has read it, be it by a program that has ended since. */
  #saysWhen({ id, updatedAt }: Fields): boolean {
    const input = argumentsOf(this.#input)
    return updatedAt !== undefined && input.id === id && input.updatedAt === updatedAt
  }

  /** What a change goes out with: what the model was told of the item, or its card has shown. */
  async #began(path: string, sent: Fields): Promise<Fields> {
    const id = idIn(path) ?? ''
    const told: Fields = { ...(this.#hasCard && this.#read.get(id)), ...this.known(id) }
    const untold = this.#hasCard ? [] : writtenIn(sent).filter((field) => !(field in told))
    // Only their list tells a folder.
    const place = path.startsWith('/folders/') ? '/folders' : path
    const items = untold.length > 0 ? itemsIn(await this.#quietly(place)) : []
    const now = items.find((item) => item.id === id) ?? {}
    const blocks = referencesIn(sent.code).map(async (block) => [
      block.id,
      await this.#began(itemPath('block', block.id), block),
    ])
    return {
      ...Object.fromEntries(untold.map((field) => [field, unread(field, sent[field], now[field])])),
      // It doesn't tell the files of a Skill.
      ...(this.#saysWhen(now) && now),
      ...told,
      // The same chat may have moved it since.
      libraryId: this.#given.item(id)?.libraryId,
      ...(blocks.length > 0 && { blocks: Object.fromEntries(await Promise.all(blocks)) }),
      // A tool that reads the item for its change says itself what it began from.
      ...argumentsOf(sent.began),
    }
  }
}

/** Comments and variables have no history, and can't be restored. */
const GONE_FOR_GOOD = /^\/(?:notes|variables)\//

const MOVE = /^\/(?:blocks|prompts)\/([^/]+)\/move$/

/** Where the item is read that a request changes field by field; null for any other request. */
function changedItem(path: string, method: string): string | null {
  if (method !== 'PATCH' && method !== 'PUT') return null
  return path.replace(/^\/skills\//, '/prompts/').replace(/\/from-code$/, '')
}

function idIn(path: string): string | null {
  const [, id] = /^\/[a-z-]+\/([^/?]+)(?:\?.*)?$/.exec(path) ?? []
  return id === undefined ? null : decodeURIComponent(id)
}

/** What people write in an item: nobody replaces it unread. */
const WRITTEN = new Set([
  ...['name', 'description', 'type', 'category', 'tags', 'author'],
  ...['content', 'value', 'choices', 'choiceLabels'],
  ...['staticText', 'blockRefs', 'promptIds', 'promptSteps', 'skill', 'files'],
])

/** What is written by way of another field. */
const ALSO_WRITTEN: Readonly<Record<string, readonly string[]>> = {
  // A text takes the place of blocks, and they of a text.
  saveMode: ['staticText', 'blockRefs'],
  skillMd: ['name', 'description', 'skill', 'staticText'],
}

function writtenIn(sent: Fields): string[] {
  const fields = Object.keys(sent).flatMap((field) => ALSO_WRITTEN[field] ?? field)
  return fields.filter((field) => WRITTEN.has(field))
}

/**
 * What stands for a field that its writer hasn't read: tags and files are added to those that are there, an
 * empty field is theirs to fill, and `false` is unlike anything that has to be read first.
 */
function unread(field: string, sent: unknown, now: unknown): unknown {
  if (field === 'tags' || field === 'files') return isEmpty(sent) ? false : []
  return isEmpty(now) ? (now ?? null) : false
}

/** An item, a list of items, or one page of what was found. */
function itemsIn(answer: unknown): Fields[] {
  const { results } = argumentsOf(answer)
  const items = Array.isArray(answer) ? answer : Array.isArray(results) ? results : [answer]
  return items.filter((item) => isPlainObject(item) && typeof item.id === 'string')
}

/** The first of an item's versions is what it shows. */
function presentVersion(answer: unknown): Fields {
  const [version = {}] = itemsIn(answer)
  const { blockId, promptId, content, saveMode, staticText, blockRefs } = version
  return { id: blockId ?? promptId, content, saveMode, staticText, blockRefs }
}

function idsIn(input: unknown): string[] {
  const { id, ids, code } = argumentsOf(input)
  return [...textsOf([id]), ...textsOf(ids), ...referencesIn(code).map(({ id }) => id)]
}
