import { isPlainObject } from '../../isPlainObject.ts'
import { parseJson } from '../../json/parseJson.ts'
import { textsOf } from '../../json/textsOf.ts'
import { MAX_READ_AT_ONCE } from '../../libraries.ts'
import { changedMeanwhile } from '../../saves/changedMeanwhile.ts'
import { sameValue } from '../../saves/sameValue.ts'
import { pathSegment } from '../../schemas/ids.ts'
import { referencesIn } from '../../text/blocksCode.ts'
import { argumentsOf } from '../words/arguments.ts'
import { assertNothingElse, noteOnOthers, ownFields } from './otherFields.ts'
import { replacesPersonsText } from './personsText.ts'
import { noteOnUnfilled } from './promptOutput.ts'
import {
  type ApiRequest,
  type ByteRequest,
  itemPath,
  type LibraryTool,
  LibraryToolError,
  runLibraryTool,
  type ToolResult,
} from './tool.ts'

type Fields = Readonly<Record<string, unknown>>

/**
 * What a chat, or an AI app, was last told of each item. Its changes say that they began from
 * there, so that a text which somebody has changed since isn't replaced by one made from the old.
 */
export class GivenItems {
  readonly #items = new Map<string, Fields>()
  readonly #changed = new Map<string, Fields>()
  readonly #madeOrDeleted = new Set<unknown>()
  /** For a small model, whose answers are cut: whether it has read an item to its end. */
  readonly #isReadWhole = new Map<unknown, boolean>()
  /** Where the chat, or AI app, has itself put items, one move after the other. */
  readonly moves: Move[] = []

  /** What the chat, or AI app, has itself changed of an item. */
  changed(id: unknown): Fields | undefined {
    return this.#changed.get(String(id))
  }

  noteChange(id: string, fields: Fields) {
    this.#changed.set(id, { ...this.#changed.get(id), ...fields })
  }

  /** Whether the chat, or AI app, has itself made or deleted it. */
  isOwnDoing(id: unknown): boolean {
    return this.#madeOrDeleted.has(id)
  }

  noteMove(move: Move) {
    this.moves.push(move)
    for (const [id, item] of this.#items) {
      if (goesAlong(item, move)) this.#items.set(id, { ...item, libraryId: move.libraryId })
    }
  }

  noteMadeOrDeleted(id: unknown) {
    this.#madeOrDeleted.add(id)
  }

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
    this.#items.set(item.id, { ...this.#items.get(item.id), ...fieldsIn(item) })
  }
}

export class ToolCall {
  readonly #tool: LibraryTool
  readonly #input: unknown
  readonly #send: ApiRequest
  readonly #given: GivenItems
  readonly #known: ReadonlyMap<string, Fields | undefined>
  readonly #answers = new Map<string, Promise<unknown>>()
  readonly #movesBefore: number
  /** What its card shows where the model was told nothing. */
  readonly #read = new Map<string, Fields>()
  /** The person has allowed it as it is, whatever the model was told. */
  #hasCard = false
  /** To be noted as told once the call has worked. */
  readonly #told: unknown[] = []

  constructor(tool: LibraryTool, input: unknown, request: ApiRequest, given: GivenItems) {
    this.#tool = tool
    this.#input = input
    this.#send = request
    this.#given = given
    this.#movesBefore = given.moves.length
    this.#known = new Map(idsIn(input).map((id) => [id, given.item(id)]))
  }

  readonly shown = new Map<string, Promise<string | null>>()

  /** What the model was told of an item, or nothing. */
  known = (id: string): Fields | null => this.#known.get(id) ?? null

  /** The same, or what its card has shown. */
  seen = (id: string): Fields | null => this.#known.get(id) ?? this.#read.get(id) ?? null

  /** What stood there before the change, also where the model was told something older. */
  before = (id: string): Fields | null => this.#read.get(id) ?? this.known(id)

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

  /**
   * For another look at what its card has shown: it is read anew. What the same chat has changed
   * meanwhile had cards of its own, and counts as it was.
   */
  secondLook() {
    const request: ApiRequest = async (path) => {
      const answer = await this.#send(path)
      const shown = new Map(itemsIn(await this.#answers.get(path)).map((item) => [item.id, item]))
      const asShown = (item: Fields) => {
        const [before, own] = [shown.get(item.id), this.#given.changed(item.id)]
        if (!before || !own) return item
        const isOwn = (field: string) =>
          Object.hasOwn(own, field) && sameValue(own[field], item[field])
        return Object.fromEntries(
          Object.entries(item).map(([field, value]) => [
            field,
            isOwn(field) ? before[field] : value,
          ]),
        )
      }
      if (isPlainObject(answer)) return asShown(answer)
      if (!Array.isArray(answer) || !this.#answers.has(path)) return answer
      const now = new Map(itemsIn(answer).map((item) => [item.id, item]))
      const isOwn = ({ id }: Fields) => this.#given.isOwnDoing(id)
      const still = [...shown.values()].flatMap((item) => {
        const found = now.get(item.id)
        return found ? [asShown(found)] : isOwn(item) ? [item] : []
      })
      const come = [...now.values()].filter((item) => !shown.has(item.id) && !isOwn(item))
      return [...still, ...come]
    }
    return { request, known: this.seen, shown: this.shown }
  }

  request: ApiRequest = async (path, init) => {
    if (!init) {
      // The tool goes on from what its card has shown, whatever has come since.
      const answer = this.#answers.get(path) ?? this.#send(path)
      this.#answers.set(path, answer)
      for (const item of itemsIn(await answer)) this.#noteRead(item)
      return answer
    }
    const body = parseJson(init.body ?? '')
    const id = changedItem(path, init.method)
    if (id === null || !isPlainObject(body)) {
      if (init.method === 'DELETE' && GONE_FOR_GOOD.test(path)) this.#assertAsTold(idIn(path))
      const answer = await this.#send(path, init)
      const [, movedId] = MOVE.exec(path) ?? []
      if (movedId !== undefined) {
        const along = itemsIn(argumentsOf(answer).movedBlocks).map(({ id }) => id)
        const { libraryId } = argumentsOf(body)
        this.#given.noteMove({ ids: [decodeURIComponent(movedId), ...along], libraryId })
      }
      const made = argumentsOf(answer).id
      this.#given.noteMadeOrDeleted(init.method === 'DELETE' ? idIn(path) : made)
      if (path.startsWith('/skills')) await this.#readSkill(String(made))
      await this.#readOwnBlocks(body, answer, [])
      return answer
    }
    const began = await this.#began(path, body)
    const sent = began ? { ...init, body: JSON.stringify({ ...body, began }) } : init
    const isKnownSkill = path.startsWith('/skills') && (await this.#isAsTold(id, skillPaths(id)))
    const knownBlocks: string[] = []
    for (const { id } of referencesIn(body.code)) {
      const isOwn = this.#known.get(id)?.scopedToPromptId
      if (isOwn && (await this.#isAsTold(id, [itemPath('block', id)]))) knownBlocks.push(id)
    }
    const answer = await this.#send(path, sent)
    // The model knows what it has sent, and how that was stored where the answer says so.
    const stored = Object.entries(fieldsIn(answer)).filter(([field]) => field in body)
    const change = { ...body, ...Object.fromEntries(stored) }
    this.#given.noteChange(id, change)
    // The SKILL.md that it has read says what the fields were before.
    this.#told.push({ skillMd: undefined, ...change, id })
    if (isKnownSkill) await this.#readSkill(id)
    await this.#readOwnBlocks(body, answer, knownBlocks)
    return answer
  }

  /** A Skill is told in two forms, and the answer to a save in one of them says nothing of the other. */
  async #readSkill(id: string) {
    for (const path of skillPaths(id)) {
      this.#told.push(await this.#send(path).catch(() => null))
    }
  }

  /** If not, what others have changed stays beside the model's words, and it hasn't read that. */
  async #isAsTold(id: string, paths: readonly string[]): Promise<boolean> {
    const told = this.#known.get(id) ?? {}
    const forms = await Promise.all(paths.map((path) => this.#send(path).catch(() => null)))
    const now: Fields = Object.assign({}, ...forms)
    return WRITTEN.every((field) => told[field] === undefined || sameValue(told[field], now[field]))
  }

  /**
   * Code makes and changes a prompt's own blocks, and its answer doesn't say how their words are kept.
   * `known`: those that nobody else has changed.
   */
  async #readOwnBlocks(body: unknown, answer: unknown, known: readonly string[]) {
    const { code } = argumentsOf(body)
    if (typeof code !== 'string') return
    const named = new Set(referencesIn(code).map(({ id }) => id))
    await this.#readBlocks(answer, (id) => !named.has(id) || known.includes(id))
  }

  async #readBlocks(prompt: unknown, isTold = (_id: string) => true) {
    const { blockRefs } = argumentsOf(prompt)
    if (!Array.isArray(blockRefs)) return
    const ids = textsOf(blockRefs.map((reference) => argumentsOf(reference).blockId)).filter(isTold)
    if (ids.length === 0) return
    const query = ids.slice(0, MAX_READ_AT_ONCE).map((id) => `ids=${encodeURIComponent(id)}`)
    const blocks = await this.#send(`/blocks?${query.join('&')}`).catch(() => null)
    this.#told.push(...itemsIn(blocks))
  }

  async run(bytes?: ByteRequest): Promise<ToolResult> {
    const tool = this.#tool
    const isReading = tool.access === 'read'
    const run: LibraryTool['run'] = async (input, ...means) => {
      if (!isReading) await assertNothingElse(tool, input, this)
      return tool.run(ownFields(tool, input), ...means)
    }
    const result = await runLibraryTool({ ...tool, run }, this.#input, this.request, bytes)
    const answer = parseJson(result.text)
    const { text, skillMd } = argumentsOf(answer)
    // The text of a prompt has the words of its blocks.
    if (isReading && (text ?? skillMd)) await this.#readBlocks(this.#read.values().next().value)
    for (const item of this.#told) this.#given.note(item)
    if (result.isError) return result
    // Who reads a prompt in another form, such as its SKILL.md, has read the prompt.
    if (isReading) for (const item of this.#read.values()) this.#given.note(withWholeContent(item))
    for (const item of itemsIn(answer)) this.#given.note(withWholeContent(item))
    this.#given.note(presentVersion(answer))
    const note = isReading ? noteOnOthers(tool, this.#input, this) : noteOnUnfilled(answer)
    return note ? { ...result, note: [result.note ?? [], note].flat().join('\n') } : result
  }

  #assertAsTold(id: string | null) {
    const [told, now] = [this.#known.get(id ?? ''), this.#read.get(id ?? '')]
    if (this.#hasCard || !told || !now) return
    const isOvertaken = (field: string) => field in told && !sameValue(told[field], now[field])
    const overtaken = ['content', 'value'].filter(isOvertaken).map((field) => [field, now[field]])
    if (overtaken.length === 0) return
    throw new LibraryToolError(409, changedMeanwhile(Object.fromEntries(overtaken)))
  }

  #noteRead(item: Fields) {
    const id = String(item.id)
    // As it was read first; a list says less of it.
    if (this.#known.has(id)) this.#read.set(id, { ...item, ...this.#read.get(id) })
  }

  /** What the same chat has moved since had a card of its own. */
  #whereMoved(item: Fields): Fields {
    const move = this.#given.moves
      .slice(this.#movesBefore)
      .findLast((move) => goesAlong(item, move))
    return move ? { ...item, libraryId: move.libraryId } : item
  }

  async #began(path: string, body: Fields): Promise<Fields | null> {
    const item = await this.#beganFrom(path, body)
    if (body.skillMd !== undefined && item?.skillMd !== undefined) {
      // The same words stand in the fields of the prompt, as they may have been at another time.
      const { skillMd, files, libraryId } = item
      return { skillMd, files, libraryId }
    }
    const blocks: Record<string, Fields> = {}
    for (const { id, ...words } of referencesIn(body.code)) {
      const block = await this.#beganFrom(itemPath('block', id), words)
      if (block) blocks[id] = block
    }
    return Object.keys(blocks).length === 0 ? item : { ...item, blocks }
  }

  async #beganFrom(path: string, sent: Fields): Promise<Fields | null> {
    const id = idIn(path.replace(/\/from-code$/, '')) ?? ''
    const known = this.#known.get(id)
    const isTextTold = TEXTS.some((field) => known && field in known)
    if (!this.#hasCard && !isTextTold && (await replacesPersonsText(path, sent, this.#send))) {
      return { ...known, ...UNREAD, ...(sent.choices !== undefined && { choices: '' }) }
    }
    const item = this.seen(id)
    return item && this.#whereMoved(item)
  }
}

type Move = { ids: readonly unknown[]; libraryId: unknown }

/** What hangs on an item goes where it goes. */
function goesAlong({ id, entityId, scopedToPromptId }: Fields, { ids }: Move): boolean {
  return [id, entityId, scopedToPromptId].some((part) => ids.includes(part))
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

/** Where the text of an item stands; whoever was told a prompt knows whether it has one. */
const TEXTS = ['content', 'staticText', 'value']

/** To have begun from an empty text: whatever is there has come since, and is to be read first. */
const UNREAD = { content: '', value: '', saveMode: '', description: '', skill: '', files: '' }

/** What is written in a Skill, or in a prompt's own block. */
const WRITTEN = [
  ...['name', 'type', 'tags', 'content'],
  ...['description', 'staticText', 'skill', 'skillMd', 'files'],
]

/** Both forms in which a Skill is told. */
const skillPaths = (id: string) => [itemPath('prompt', id), `/skills/${pathSegment(id)}`]

/** The answer to a saved Skill only counts its files. */
function fieldsIn(answer: unknown): Fields {
  const { files, ...others } = argumentsOf(answer)
  return Array.isArray(files) ? { ...others, files } : others
}

/**
 * An answer that tells a prompt's save mode has all of its content: the blocks that it doesn't name have
 * gone since they were told.
 */
function withWholeContent(item: Fields): Fields {
  return 'saveMode' in item ? { staticText: undefined, blockRefs: undefined, ...item } : item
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
