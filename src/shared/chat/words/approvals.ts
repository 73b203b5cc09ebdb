/**
 * What an approval card says: the change in plain words, with the names of what it touches.
 * The names are read through the API as an AI app reads them, so a card never shows more
 * than the model may know.
 */
import { cutText } from '../../cutText.ts'
import { isPlainObject } from '../../isPlainObject.ts'
import { PERSONAL_LIBRARY_ID } from '../../items.ts'
import { parseJson } from '../../json/parseJson.ts'
import { textsOf } from '../../json/textsOf.ts'
import { isSafeId, pathSegment } from '../../schemas/ids.ts'
import { counted } from '../../text/counted.ts'
import type { ApprovalRequest } from '../chats.ts'
import type { ApiRequest } from '../tools/tool.ts'
import { argumentsOf, givenText, type ToolArguments } from './arguments.ts'
import { chatToolInfo } from './toolInfo.ts'

const APPROVAL_NAME_CHARS = 60
const APPROVAL_DETAIL_CHARS = 240
/** Marks by which a name could turn around the words that follow it on the card. */
const TURNS_WRITING = /[\u202A-\u202E\u2066-\u2069]/g

type Target = { kind: string; id: string | null }
type Targets = { item: Target | null; destination: Target | null }
type Names = {
  item: string | null
  destination: string | null
  /** The library that a new item goes into, in words; null for the person's own. */
  place: string | null
}

/** Never fails: a name that can't be read is left out. */
export async function describeChange(
  tool: string,
  input: unknown,
  request: ApiRequest,
): Promise<ApprovalRequest> {
  const targets = approvalTargets(tool, input)
  const [item, destination, place] = await Promise.all([
    nameOf(targets.item, request),
    nameOf(targets.destination, request),
    placeOf(tool, argumentsOf(input), request),
  ])
  return describeApproval(tool, input, { item, destination, place })
}

function approvalTargets(tool: string, input: unknown): Targets {
  const args = argumentsOf(input)
  return {
    item: itemTarget(tool, chatToolInfo(tool)?.ask?.kind, args),
    destination: destinationTarget(tool, args),
  }
}

function itemTarget(tool: string, askKind: string | undefined, args: ToolArguments): Target | null {
  const kind = askKind === 'item' ? blockOrPrompt(args) : askKind
  const id = givenText(args.id)
  if (id && !tool.startsWith('create_')) {
    const hasName = kind && ['block', 'prompt', 'folder', 'variable'].includes(kind)
    return hasName ? { kind, id } : null
  }
  // What gets the new note or expected output.
  const entityId = givenText(args.entityId)
  return askKind === 'item' && kind && entityId ? { kind, id: entityId } : null
}

function destinationTarget(tool: string, args: ToolArguments): Target | null {
  if (tool === 'move_to_library') return { kind: 'library', id: givenText(args.libraryId) }
  const canMove = /^move_\w+_to_folder$/.test(tool) || changesItem(tool)
  return canMove ? { kind: 'folder', id: givenText(folderOf(args)) } : null
}

/** Others will see what goes into their library, so the card says it. */
async function placeOf(
  tool: string,
  { libraryId, folderId, parentId }: ToolArguments,
  request: ApiRequest,
): Promise<string | null> {
  if (!tool.startsWith('create_') && tool !== 'save_skill') return null
  let id = givenText(libraryId)
  const folder = givenText(folderId) ?? givenText(parentId)
  if (!id && folder) {
    const found = await read({ kind: 'folder', id: folder }, request)
    id = givenText(argumentsOf(found).libraryId)
  }
  if (!id || id === PERSONAL_LIBRARY_ID) return null
  return libraryWords(await nameOf({ kind: 'library', id }, request))
}

async function nameOf(target: Target | null, request: ApiRequest): Promise<string | null> {
  const { name } = argumentsOf(target && (await read(target, request)))
  return typeof name === 'string' ? name : null
}

async function read({ kind, id }: Target, request: ApiRequest): Promise<unknown> {
  if (!id || !isSafeId(id)) return null
  try {
    const list = LISTS[kind]
    if (!list) return await request(`/${kind}s/${pathSegment(id)}`)
    const entries = await request(list)
    return Array.isArray(entries) ? entries.find((entry) => argumentsOf(entry).id === id) : null
  } catch {
    return null
  }
}

const LISTS: Readonly<Record<string, string>> = {
  folder: '/folders',
  variable: '/variables',
  library: '/libraries',
}

function describeApproval(tool: string, input: unknown, names: Names): ApprovalRequest {
  const ask = chatToolInfo(tool)?.ask
  if (!ask) return { action: 'Change your library', detail: null }
  const args = argumentsOf(input)
  const kind = ask.kind === 'item' ? (blockOrPrompt(args) ?? 'item') : ask.kind
  const isNamedByCall = tool.startsWith('create_') && ask.kind !== 'item'
  const name = isNamedByCall ? givenText(args.name) : names.item
  const item = name === null ? `${article(kind)} ${kind}` : `${kind} ${quoted(name)}`
  const action = actionOf(tool, args, { does: ask.does, item, kind, names })
  const place = names.place ? ` in ${names.place}` : ''
  const lines = [...furtherChanges(tool, args, names), ...detailLines(tool, args)]
  return { action: action + place, detail: shortDetail(lines) }
}

type Wording = { does: string; item: string; kind: string; names: Names }

function actionOf(tool: string, args: ToolArguments, { does, item, kind, names }: Wording): string {
  const action = `${does} ${item}`
  const folder = names.destination
    ? ` to folder ${quoted(names.destination)}`
    : ' to another folder'
  const isMovedOut = args.folderId === null || args.folderId === ''
  switch (tool) {
    case 'save_skill': {
      const { name } = skillMdSummary(args.skillMd)
      return name ? `Save a Skill called ${quoted(name)}` : 'Save a Skill'
    }
    case 'update_skill':
      return `Replace the text of ${names.item ? quoted(names.item) : 'a Skill'}`
    case 'rename_folder': {
      const newName = givenText(args.name)
      return newName ? `${action} to ${quoted(newName)}` : `Change ${item}`
    }
    case 'move_items_to_folder': {
      const count = new Set(textsOf(args.ids).filter((id) => id !== '')).size
      return `Move ${counted(count, kind)}${isMovedOut ? ' out of their folders' : folder}`
    }
    case 'move_block_to_folder':
    case 'move_prompt_to_folder':
      return action + (isMovedOut ? ' out of its folder' : folder)
    case 'move_to_library':
      return `${action} to ${libraryWords(names.destination)}`
    case 'add_tags':
    case 'remove_tags': {
      const tags = textsOf(args.tags).map(shortName).join(', ')
      return tags ? `${action}: ${tags}` : action
    }
  }
  return action
}

function libraryWords(name: string | null): string {
  return name ? `library ${quoted(name)}` : 'another library'
}

/**
 * What a call can change along with what its card speaks of. It stands first, where a long text
 * can't push it off the card.
 */
function furtherChanges(tool: string, args: ToolArguments, { destination }: Names): string[] {
  if (!changesItem(tool)) return []
  const lines: string[] = []
  const folder = folderOf(args)
  if (folder !== undefined) {
    const name = destination ? quoted(destination) : 'another one'
    lines.push(`Folder: ${givenText(folder) ? name : 'none'}`)
  }
  if (Array.isArray(args.blockRefs)) lines.push(madeOf(args.blockRefs))
  if (Array.isArray(args.files)) {
    lines.push(args.files.length > 0 ? 'Its files are replaced.' : 'All its files are removed.')
  }
  return lines
}

function detailLines(tool: string, args: ToolArguments): string[] {
  const lines = (...fields: [label: string | null, field: string][]) =>
    fields.flatMap(([label, field]) => {
      const value = args[field]
      if (typeof value !== 'string') return []
      return [label === null ? value : `${label}: ${value}`]
    })
  switch (tool) {
    case 'create_block':
    case 'create_note':
    case 'update_note':
    case 'create_expected_output':
      return lines([null, 'content'])
    case 'update_block':
      return lines(['New name', 'name'], ['Type', 'type'], [null, 'content'])
    case 'create_prompt':
      if (typeof args.staticText === 'string') return [args.staticText]
      return Array.isArray(args.blockRefs) ? [madeOf(args.blockRefs)] : []
    case 'update_prompt':
      return lines(
        ['New name', 'name'],
        ['Description', 'description'],
        ['Category', 'promptType'],
        ['Category', 'category'],
        [null, 'staticText'],
      )
    case 'create_prompt_from_code':
    case 'update_prompt_from_code':
      return compositionLines(args.code)
    case 'save_skill':
    case 'update_skill': {
      const { description } = skillMdSummary(args.skillMd)
      return description ? [description] : []
    }
    case 'copy_block':
    case 'copy_prompt': {
      const name = givenText(args.name)
      return name ? [`The copy is called ${quoted(name)}.`] : []
    }
    case 'delete_folder':
      return args.recursive === true ? ['Everything in it is deleted too.'] : []
    case 'move_to_library':
      return args.includeBlocks === true ? ['Blocks that it uses can move with it.'] : []
    case 'create_variable':
      return lines(['Value', 'value'])
    case 'update_variable':
      return lines(['New name', 'name'], ['Value', 'value'])
  }
  return []
}

function compositionLines(code: unknown): string[] {
  const composition = typeof code === 'string' ? parseJson(code) : null
  const blocks = isPlainObject(composition) ? composition.blocks : null
  if (!Array.isArray(blocks) || blocks.length === 0) return []
  const parts = blocks.map((entry) => {
    const { name, type } = argumentsOf(entry)
    const given = givenText(name)
    if (!given) return 'a block you already have'
    return [givenText(type), quoted(given)].filter((part) => part !== null).join(' ')
  })
  return [`${madeOf(blocks)}: ${parts.join(', ')}`]
}

function madeOf(blocks: readonly unknown[]): string {
  return `Made of ${counted(blocks.length, 'block')}`
}

/** Only the first look at a SKILL.md: it may still be refused when it is saved. */
function skillMdSummary(skillMd: unknown): { name: string | null; description: string | null } {
  if (typeof skillMd !== 'string') return { name: null, description: null }
  const lines = skillMd.replace(/^\uFEFF/, '').split(/\r?\n/)
  const end = lines[0] === '---' ? lines.indexOf('---', 1) : -1
  const frontMatter = lines.slice(1, Math.max(end, 1))
  const fieldOf = (field: string) => {
    const line = frontMatter.find((line) => line.startsWith(`${field}:`))
    const value = line?.slice(field.length + 1).trim() ?? ''
    const plain = value.replace(/^(["'])(.*)\1$/, '$2')
    return plain === '' || /^[>|]/.test(value) ? null : plain
  }
  const heading = lines.slice(end + 1).find((line) => /^# +\S/.test(line))
  return {
    name: fieldOf('name') ?? heading?.replace(/^# +/, '').trim() ?? null,
    description: fieldOf('description'),
  }
}

function changesItem(tool: string): boolean {
  return /^(update|rename)_/.test(tool)
}

function folderOf({ folderId, parentId }: ToolArguments): unknown {
  return folderId === undefined ? parentId : folderId
}

function blockOrPrompt({ itemType, entityType }: ToolArguments): 'block' | 'prompt' | null {
  const type = itemType ?? entityType
  return type === 'block' || type === 'prompt' ? type : null
}

function article(word: string): string {
  return /^[aeiou]/i.test(word) ? 'an' : 'a'
}

function quoted(name: string): string {
  return `"${shortName(name)}"`
}

function shortName(name: string): string {
  const plain = name.replace(TURNS_WRITING, '').replace(/\s+/g, ' ').trim()
  return shortened(plain, APPROVAL_NAME_CHARS)
}

function shortDetail(lines: readonly string[]): string | null {
  const detail = lines.filter((line) => line.trim() !== '').join('\n')
  return shortened(detail.trim(), APPROVAL_DETAIL_CHARS) || null
}

function shortened(text: string, max: number): string {
  return text.length > max ? `${cutText(text, max - 1).trimEnd()}…` : text
}
