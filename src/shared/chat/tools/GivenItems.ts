import { isPlainObject } from '../../isPlainObject.ts'
import { parseJson } from '../../json/parseJson.ts'
import { textsOf } from '../../json/textsOf.ts'
import { MAX_READ_AT_ONCE } from '../../libraries.ts'
import { changedMeanwhile } from '../../saves/changedMeanwhile.ts'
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
    if (init.method === 'DELETE' && GONE_FOR_GOOD.test(path)) await this.#assertAsTold(path)
    const body = argumentsOf(parseJson(init.body ?? ''))
    const id = changedItem(path, init.method)
    const began = this.#began(id ?? '', body)
    const named = referencesIn(body.code).map((block) => ({ blockId: block.id }))
    const before = await this.#wordsLeftOut(body, { id, blockRefs: named })
    const sent = id === null ? init.body : JSON.stringify({ ...body, began })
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
    const { text, skillMd } = argumentsOf(answer)
    if (result.isError) return result
    if (isReading && (text ?? skillMd) !== undefined) {
      // The text of a prompt has the words of its blocks.
      const [prompt] = this.#read.values()
      for (const block of await this.#blocksOf(prompt?.blockRefs)) this.#given.note(block)
    }
    // Who reads a prompt in another form, such as its SKILL.md, has read the prompt.
    if (isReading) for (const item of this.#read.values()) this.#given.note(item)
    for (const item of itemsIn(answer)) this.#given.note(item)
    this.#given.note(presentVersion(answer))
    const note = isReading ? noteOnOthers(tool, this.#input, this) : noteOnUnfilled(answer)
    return note ? { ...result, note: [result.note ?? [], note].flat().join('\n') } : result
  }

  /** To delete is to put nothing in the place of a text, which is read before, too. */
  async #assertAsTold(path: string) {
    const id = idIn(path) ?? ''
    const told = { content: '', value: '', ...this.known(id) }
    const began = this.#hasCard ? (this.#read.get(id) ?? {}) : told
    const now = argumentsOf(await this.#send(path))
    const { overtaken } = settleSave({ content: null, value: null, began }, now)
    if (Object.keys(overtaken).length > 0) {
      throw new LibraryToolError(409, changedMeanwhile(overtaken))
    }
  }

  /** What the model was told of an item, or its card has shown. */
  #began(id: string, sent: Fields): Fields {
    const others = this.#hasCard ? this.#read.get(id) : unread(sent)
    const blocks = referencesIn(sent.code).map((block) => [block.id, this.#began(block.id, block)])
    return {
      ...others,
      ...this.known(id),
      // The same chat may have moved it since.
      libraryId: this.#given.item(id)?.libraryId,
      ...(blocks.length > 0 && { blocks: Object.fromEntries(blocks) }),
    }
  }
}

/** Nobody could bring back what was written there meanwhile. */
const GONE_FOR_GOOD = /^\/(?:notes|variables)\//

const MOVE = /^\/(?:blocks|prompts)\/([^/]+)\/move$/

/** The id of the item that a request changes field by field; null for any other request. */
function changedItem(path: string, method: string): string | null {
  return method === 'PATCH' || method === 'PUT' ? idIn(path.replace(/\/from-code$/, '')) : null
}

function idIn(path: string): string | null {
  const [, id] = /^\/[a-z-]+\/([^/?]+)(?:\?.*)?$/.exec(path) ?? []
  return id === undefined ? null : decodeURIComponent(id)
}

/**
 * What a change began from where its writer was told nothing: an empty text, which is theirs to fill, and lists that
 * they add to. All else is to be read first. What is sent empty replaces nothing, but for files, which it would delete.
 */
function unread({ code, skillMd, ...sent }: Fields): Fields {
  const nothing = {
    content: '',
    value: '',
    staticText: '',
    tags: [],
    choices: false,
    blockRefs: false,
    promptIds: false,
    promptSteps: false,
  }
  const began = Object.entries(nothing)
    .filter(([field]) => sent[field] !== undefined)
    .map(([field, none]) => [field, isEmpty(sent[field]) ? sent[field] : none])
  return {
    ...Object.fromEntries(began),
    files: isEmpty(sent.files) ? false : [],
    ...(code !== undefined && { blockRefs: false }),
    ...(skillMd !== undefined && { description: '', staticText: '' }),
  }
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
