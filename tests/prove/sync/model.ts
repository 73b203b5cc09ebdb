/** An AI app: it knows of the items what the tools of the library have told it, and changes them by these. */

import assert from 'node:assert/strict'
import { getBlock, getBlocksById, updateBlock } from '../../../src/main/library/blocks/blocks.ts'
import { getFolders, updateFolder } from '../../../src/main/library/folders.ts'
import { deleteNote, getAllNotes, getNote, updateNote } from '../../../src/main/library/notes.ts'
import { getPrompt, updatePrompt } from '../../../src/main/library/prompts/prompts.ts'
import { updatePromptFromCode } from '../../../src/main/library/prompts/saveFromCode.ts'
import { getSkill, updateSkill } from '../../../src/main/library/prompts/skills.ts'
import {
  deleteVariable,
  getVariable,
  getVariables,
  updateVariable,
} from '../../../src/main/library/variables/variables.ts'
import { GivenItems } from '../../../src/shared/chat/tools/GivenItems.ts'
import { LIBRARY_TOOLS } from '../../../src/shared/chat/tools/table.ts'
import { type ApiRequest, LibraryToolError } from '../../../src/shared/chat/tools/tool.ts'
import { AppError } from '../../../src/shared/errors.ts'
import { parseJson } from '../../../src/shared/json/parseJson.ts'
import { parseSkillMd } from '../../../src/shared/skills/readSkill.ts'
import { referencesIn } from '../../../src/shared/text/blocksCode.ts'

type Fields = Record<string, unknown>

/**
 * Each tool call goes through `#ask` and shares one `GivenItems`, so a change is judged after the
 * reads before it. The items themselves stay with the caller, who passes them back in with each
 * change.
 */
export class Model {
  #given = new GivenItems()

  /** Its conversations go on with what they were told before. */
  startAgain() {
    // Only what the tools have noted is dropped; items that the caller still holds keep their old
    // words.
    this.#given = new GivenItems()
  }

  /** Gives all that it is told: some tools list every item. */
  async read(kind: string, id: string): Promise<Fields[]> {
    // Kinds in `LISTS` are read as a whole list, so `id` plays no part for them. Other kinds give
    // one item, or an empty array if the tool refuses.
    const list = LISTS[kind]
    if (!list) return [await this.#readOne(kind, id)].filter((item) => item !== null)
    // One input serves all three lists. The handler for the notes of a block ignores its id, so
    // `any` will do.
    const all = await this.#ask(list, { entityType: 'block', entityId: 'any' })
    return all.answer as unknown as Fields[]
  }

  async #readOne(kind: string, id: string): Promise<Fields | null> {
    const item = await this.#get(kind === 'block' ? 'get_block' : 'get_prompt', id)
    if (!item || kind === 'block') return item
    // `get_prompt` answers for Skills too, but the words of SKILL.md come from a second call,
    // whose fields win where both have one.
    if (kind === 'skill') return { ...item, ...(await this.#readSkill(id)) }
    const ids = (item.blockRefs as { blockId: string }[]).map(({ blockId }) => blockId)
    return { ...item, blocks: await this.#readBlocks(ids) }
  }

  #get = async (tool: string, id: string) => (await this.#ask(tool, { id })).answer

  async #readSkill(id: string): Promise<Fields> {
    // A Skill that `get_prompt` has just given must be there for `get_skill` too, or this throws.
    const { skillMd, files } = (await this.#get('get_skill', id))!
    const parsed = parseSkillMd(String(skillMd))
    assert.ok(parsed.ok)
    // The parsed pieces get the names that a patch uses, so that `skillMdWith` can look up the old
    // text by the field's name.
    const { description, fields: skill, instructions: staticText } = parsed
    return { skillMd, files, description, skill, staticText }
  }

  async #readBlocks(ids: readonly string[]): Promise<Fields> {
    const blocks: Fields = {}
    // A refused block is kept as null under its id, which `blocksOf` later turns into an entry
    // with the id alone.
    for (const id of ids) blocks[id] = await this.#get('get_block', id)
    return blocks
  }

  /** Reads what a refusal says to read, and no more. Gives all that is known then. */
  async readAgain(kind: string, item: Fields, refusal: string): Promise<Fields[]> {
    const id = String(item.id)
    return LISTS[kind] ? this.read(kind, id) : [await this.#readOneAgain(kind, id, item, refusal)]
  }

  async #readOneAgain(kind: string, id: string, item: Fields, refusal: string): Promise<Fields> {
    // This hint comes before the kinds, because it asks for SKILL.md alone. Whatever else was
    // known stays, even if it is out of date by now.
    if (refusal.includes('again with get_skill')) {
      return { ...item, ...(await this.#readSkill(id)) }
    }
    if (kind === 'block') return (await this.#readOne(kind, id))!
    if (kind === 'skill') {
      // The old SKILL.md may no longer fit the fresh fields. Without it `skillMdWith` gives null,
      // so the next change goes through `update_prompt`.
      return { ...item, skillMd: undefined, ...(await this.#get('get_prompt', id)) }
    }
    // A line of the refusal that begins with `blocks.b7.` names block `b7`. The id ends at the
    // first dot, and the `m` flag lets every line count.
    const named = [...refusal.matchAll(/^blocks\.([^.]+)\./gm)].map(([, blockId]) => blockId!)
    const blocks = refusal.includes('get_block') ? await this.#readBlocks(named) : {}
    const now = { ...item, ...(await this.#get('get_prompt', id)) }
    // Blocks read just now replace those known before, and `blocksOf` drops what the prompt no
    // longer refers to.
    return { ...now, blocks: blocksOf(now, { ...(item.blocks as Fields), ...blocks }) }
  }

  /** Gives the item as it is known after that, or why it wasn't saved. */
  async change(kind: string, item: Fields, patch: Fields): Promise<Fields | string> {
    const { id } = item
    const skillMd = skillMdWith(item, patch)
    const { answer, refusal } = skillMd
      ? await this.#ask('update_skill', { id, skillMd })
      : await this.#ask(CHANGES[kind]!, { id, ...patch })
    // A success never has a null answer, since `#ask` puts an empty object in its place, so this
    // catches refusals only.
    if (!answer) return refusal
    // A `files` in the answer would overwrite the files that `#readSkill` has put into the item.
    const { files: _count, ...told } = answer
    // After `update_skill` the text that was sent is what is known. After any other tool the
    // answer wins over the patch, and SKILL.md is forgotten unless the answer brings it.
    const now = { ...item, ...patch, ...(skillMd ? { skillMd } : { skillMd: undefined, ...told }) }
    // Only blocks written out in the sent code count as known here; the other references are left
    // with their id.
    return kind === 'prompt' ? { ...now, blocks: blocksOf(now, sentBlocks(patch)) } : now
  }

  /** Gives why it is still there. */
  async delete(kind: string, id: string): Promise<string | null> {
    const { answer, refusal } = await this.#ask(`delete_${kind}`, { id })
    return answer ? null : refusal
  }

  /**
   * Either `answer` is null and `refusal` says why, or `answer` is an object and `refusal` is
   * empty.
   */
  async #ask(name: string, input: object): Promise<{ answer: Fields | null; refusal: string }> {
    const tool = LIBRARY_TOOLS.find((tool) => tool.name === name)!
    const result = await this.#given.begin(tool, tool.input.parse(input), request).run()
    if (result.isError) return { answer: null, refusal: result.text }
    return { answer: (parseJson(result.text) as Fields) ?? {}, refusal: '' }
  }
}

/** Some changes of a Skill are made in its SKILL.md, as it was told. */
function skillMdWith({ skillMd, ...item }: Fields, patch: Fields): string | null {
  // A patch needs at least one field, and only the first is looked at.
  const [[field, text]] = Object.entries(patch) as [[string, unknown]]
  const isInIt = field === 'staticText' || field === 'description'
  const before = String(item[field])
  // Null sends the change to the ordinary tool: SKILL.md isn't known, the field doesn't stand in
  // it, or its old text isn't found there word for word.
  if (typeof skillMd !== 'string' || !isInIt || !skillMd.includes(before)) return null
  return skillMd.replace(before, String(text))
}

/** Of a block whose words it wasn't told, it knows the id. Those that it knew stand first. */
function blocksOf({ blockRefs }: Fields, known: Fields): Fields {
  const ids = (blockRefs as { blockId: string }[]).map(({ blockId }) => blockId)
  // With references a, b, c and known c, x the ids are c, a, b, c. `fromEntries` keeps a repeated
  // key at its first place, so the result is c, a, b, and x is gone.
  const all = [...Object.keys(known).filter((id) => ids.includes(id)), ...ids]
  return Object.fromEntries(all.map((id) => [id, known[id] ?? { id }]))
}

const sentBlocks = ({ code }: Fields): Fields =>
  Object.fromEntries(referencesIn(code).map(({ kind: _, ...block }) => [block.id, block]))

const LISTS: Readonly<Record<string, string>> = {
  variable: 'list_variables',
  folder: 'list_folders',
  note: 'list_notes',
}
const CHANGES: Readonly<Record<string, string>> = {
  block: 'update_block',
  skill: 'update_prompt',
  prompt: 'update_prompt_from_code',
  variable: 'update_variable',
  folder: 'rename_folder',
  note: 'update_note',
}

/** As the API answers, without a server between them. */
const request: ApiRequest = async (path, init) => {
  // The host only lets `URL` parse a bare path; nothing is sent to it.
  const { pathname, searchParams } = new URL(path, 'http://library')
  const ids = searchParams.getAll('ids')
  if (ids.length > 0) return getBlocksById(ids)
  const [, list, id = '', rest] = pathname.split('/')
  // `/prompts/p1/from-code` becomes `prompts/:id/from-code`, and `/folders`, whose id is empty,
  // stays `folders`.
  const route = [list, id && ':id', rest].filter(Boolean).join('/')
  const handle = HANDLERS[`${init?.method ?? 'GET'} /${route}`]
  if (!handle) throw new Error(`No such route: ${path}`)
  try {
    const answer = handle(id, JSON.parse(init?.body ?? 'null'))
    // This must come before the look at `answer`, or a deletion that returns nothing would end as
    // 404.
    if (init?.method === 'DELETE') return undefined
    // The round trip gives what JSON would carry: a copy without undefined fields, so the caller
    // can't change the library's own objects.
    if (answer) return JSON.parse(JSON.stringify(answer))
  } catch (error) {
    // Only an `AppError` is an answer of the API; anything else is a failure of the code and goes
    // on up unchanged.
    if (!(error instanceof AppError)) throw error
    throw new LibraryToolError(error.status, error.message)
  }
  throw new LibraryToolError(404, 'Not found')
}

// biome-ignore lint/suspicious/noExplicitAny: each body is what its tool has sent
type Handler = (id: string, body: any) => unknown

/**
 * Keys must be spelled as `request` builds them: method, a space, then the path with `:id` for its
 * second part.
 */
const HANDLERS: Readonly<Record<string, Handler>> = {
  'GET /blocks/:id': (id) => getBlock(id),
  'PATCH /blocks/:id': (id, body) => updateBlock(id, body),
  'GET /blocks/:id/notes': () => getAllNotes('block'),
  'GET /prompts/:id': (id) => getPrompt(id),
  'PATCH /prompts/:id': (id, body) => updatePrompt(id, body),
  'PATCH /prompts/:id/from-code': (id, body) => updatePromptFromCode(id, body),
  'GET /skills/:id': (id) => getSkill(id),
  'PUT /skills/:id': (id, body) => updateSkill(id, body),
  'GET /variables': () => getVariables(),
  'GET /variables/:id': (id) => getVariable(id),
  'PATCH /variables/:id': (id, body) => updateVariable(id, body),
  'DELETE /variables/:id': (id) => deleteVariable(id),
  'GET /folders': () => getFolders(),
  'PATCH /folders/:id': (id, body) => updateFolder(id, body),
  'GET /notes/:id': (id) => getNote(id),
  'PATCH /notes/:id': (id, body) => updateNote(id, body),
  'DELETE /notes/:id': (id) => deleteNote(id),
}
