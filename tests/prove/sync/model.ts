/** A chat or an AI app: it knows of the items what the tools of the library have told it, and changes them by these. */

import { getBlock, updateBlock } from '../../../src/main/library/blocks/blocks.ts'
import { getFolders, updateFolder } from '../../../src/main/library/folders.ts'
import { getAllNotes, updateNote } from '../../../src/main/library/notes.ts'
import { getPrompt, updatePrompt } from '../../../src/main/library/prompts/prompts.ts'
import { updatePromptFromCode } from '../../../src/main/library/prompts/saveFromCode.ts'
import { getSkill } from '../../../src/main/library/prompts/skills.ts'
import { getVariables, updateVariable } from '../../../src/main/library/variables/variables.ts'
import { GivenItems } from '../../../src/shared/chat/tools/GivenItems.ts'
import { LIBRARY_TOOLS } from '../../../src/shared/chat/tools/table.ts'
import { type ApiRequest, LibraryToolError } from '../../../src/shared/chat/tools/tool.ts'
import { AppError } from '../../../src/shared/errors.ts'

type Fields = Record<string, unknown>

export class Model {
  readonly #given = new GivenItems()

  /** Gives all that it is told: some tools list every item. */
  async read(kind: string, id: string): Promise<(Fields | null)[]> {
    const list = LISTS[kind]
    if (!list) return [await this.#readOne(kind, id)]
    return (await this.#ask(list, { entityType: 'block', entityId: 'any' })) as unknown as Fields[]
  }

  async #readOne(kind: string, id: string): Promise<Fields | null> {
    switch (kind) {
      case 'skill': {
        const [prompt, skill] = [
          await this.#ask('get_prompt', { id }),
          await this.#ask('get_skill', { id }),
        ]
        return prompt && skill && { ...prompt, files: skill.files }
      }
      case 'prompt': {
        const prompt = await this.#ask('get_prompt', { id })
        if (!prompt) return null
        const blocks: Fields = {}
        for (const { blockId } of prompt.blockRefs as { blockId: string }[]) {
          blocks[blockId] = await this.#ask('get_block', { id: blockId })
        }
        return { ...prompt, blocks }
      }
      default:
        return this.#ask('get_block', { id })
    }
  }

  /** Whether it was saved. */
  async change(kind: string, id: string, patch: object): Promise<boolean> {
    return (await this.#ask(CHANGES[kind]!, { id, ...patch })) !== null
  }

  async #ask(name: string, input: object): Promise<Fields | null> {
    const tool = LIBRARY_TOOLS.find((tool) => tool.name === name)!
    const result = await this.#given.begin(tool, tool.input.parse(input), request).run()
    return result.isError ? null : JSON.parse(result.text)
  }
}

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
  const [, list, id = '', rest] = path.split('/')
  const route = [list, rest].filter(Boolean).join('/')
  const handle = HANDLERS[`${init?.method ?? 'GET'} /${route}`]
  if (!handle) throw new Error(`No such route: ${path}`)
  try {
    const answer = handle(id, JSON.parse(init?.body ?? 'null'))
    if (answer) return JSON.parse(JSON.stringify(answer))
  } catch (error) {
    if (!(error instanceof AppError)) throw error
    throw new LibraryToolError(error.status, error.message)
  }
  throw new LibraryToolError(404, 'Not found')
}

// biome-ignore lint/suspicious/noExplicitAny: each body is what its tool has sent
type Handler = (id: string, body: any) => unknown

const HANDLERS: Readonly<Record<string, Handler>> = {
  'GET /blocks': (id) => getBlock(id),
  'PATCH /blocks': (id, body) => updateBlock(id, body),
  'GET /blocks/notes': () => getAllNotes('block'),
  'GET /prompts': (id) => getPrompt(id),
  'PATCH /prompts': (id, body) => updatePrompt(id, body),
  'PATCH /prompts/from-code': (id, body) => updatePromptFromCode(id, body),
  'GET /skills': (id) => getSkill(id),
  'GET /variables': () => getVariables(),
  'PATCH /variables': (id, body) => updateVariable(id, body),
  'GET /folders': () => getFolders(),
  'PATCH /folders': (id, body) => updateFolder(id, body),
  'PATCH /notes': (id, body) => updateNote(id, body),
}
