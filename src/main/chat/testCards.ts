/**
 * For tests of approval cards: a library with one of everything, calls of each tool that change
 * it, and what of a change didn't stand on its card.
 */
import assert from 'node:assert/strict'
import { describeChange } from '../../shared/chat/cards/describeChange.ts'
import { withHiddenMarked } from '../../shared/chat/cards/names.ts'
import { GivenItems } from '../../shared/chat/tools/GivenItems.ts'
import { type LibraryTool, LibraryToolError } from '../../shared/chat/tools/tool.ts'
import { kindOfTarget } from '../../shared/chat/words/toolInfo.ts'
import { chatRequest } from '../api/ownRequest.ts'
import { createBlock, getBlocks, getEmbeddedBlocks } from '../library/blocks/blocks.ts'
import { createExpectedOutput, getAllExpectedOutputs } from '../library/expectedOutputs.ts'
import { createFolder, getFolders } from '../library/folders.ts'
import { createNote, getAllNotes } from '../library/notes.ts'
import { createPrompt, getPromptFilesWithText, getPrompts } from '../library/prompts/prompts.ts'
import { createPromptFromCode } from '../library/prompts/saveFromCode.ts'
import { createVariable, getVariables } from '../library/variables/variables.ts'
import { getDb } from '../storage/database.ts'
import { withTransaction } from '../storage/transactions.ts'

type Fields = Record<string, unknown>

const code = (...blocks: object[]) => JSON.stringify({ brindlewickFormat: 'blocks/v1', blocks })
const words = { description: 'Old description', tags: ['old tag', 'kept tag'] }

/** A library with one of everything, and the ids of its items by what they are. */
export const makeCardLibrary = () => withTransaction(getDb(), fillLibrary)

function fillLibrary() {
  for (const table of ['notes', 'expected_outputs', 'prompts', 'blocks', 'variables', 'folders']) {
    getDb().exec(`DELETE FROM ${table}`)
  }
  const old = createFolder({ name: 'Old folder', parentId: null }).id
  const folder = createFolder({ name: 'Other folder', parentId: null }).id
  const place = { folderId: old, rating: 2 }
  const block = (name: string) =>
    createBlock({ type: 'Old type', name, content: `${name} text`, tags: words.tags, ...place }).id
  const [reader, job] = [block('Reader'), block('Job')]
  const static_ = { ...words, ...place, saveMode: 'static', staticText: 'Old text' } as const
  const text = createPrompt({
    ...static_,
    name: 'Trip',
    maxCharCount: 5000,
    category: 'Old label',
  }).id
  const own = { name: 'Own', type: 'Role', content: 'Own text', tags: [] }
  const built = createPromptFromCode({
    ...{ ...words, ...place, name: 'Built', saveMode: 'dynamic', code: code({ id: reader }, own) },
  })
  const skill = createPrompt({
    ...{ ...static_, name: 'Sorting', kind: 'skill', staticText: '# Sorting\n\nOld text' },
    skill: { name: 'sorting', license: 'Old license' },
    files: [{ path: 'old.md', text: 'Old file' }],
  }).id
  const set = createPrompt({
    ...{ ...words, ...place, name: 'Morning', saveMode: 'dynamic', format: 'set' },
    promptIds: [text, built.id],
  }).id
  const document = createPrompt({ ...static_, name: 'Guide', format: 'markdown' }).id
  const choices = { choices: ['Old choice'], choiceLabels: ['Old label'], hasChoices: true }
  const variable = createVariable({
    name: 'tone',
    value: 'Old value',
    ...choices,
    runtime: true,
  }).id
  const note = createNote('block', reader, { content: 'Old note', author: 'Old author' })!.id
  const output = { content: 'Old output', aiTool: 'Old tool', aiModel: 'Old model' }
  const expected = createExpectedOutput('block', reader, output)!.id
  const ownBlock = built.blockRefs![1]!.blockId
  const ids = { reader, job, text, built: built.id, skill, set, document, variable, note, expected }
  return { ...ids, folder, old, ownBlock }
}
export type CardIds = ReturnType<typeof makeCardLibrary>

/** A new value for each field that a tool knows. */
export const newValues = (ids: CardIds): Fields => ({
  name: 'New name',
  type: 'New type',
  content: 'New text',
  tags: ['New tag', 'kept tag'],
  rating: 5,
  favorite: true,
  description: 'New description',
  category: 'New label',
  promptType: 'New kind of label',
  kind: 'skill',
  staticText: 'New text',
  blockRefs: [{ blockId: ids.job, includeName: true, includeType: false }],
  promptIds: [ids.built],
  promptSteps: [{ promptId: ids.built, includeName: false }],
  steps: [{ promptId: ids.built, includeStep: false }],
  skill: { name: 'new-name', compatibility: 'New machines', extra: { colour: 'New colour' } },
  files: [
    { path: 'run.sh', text: 'New script' },
    { path: 'link.md', documentId: ids.document },
  ],
  maxCharCount: 777,
  code: code(
    { id: ids.job, includeType: true },
    { id: ids.ownBlock, content: 'New own text', name: 'New own name' },
    { name: 'New shared', type: 'New type', content: 'New shared text', saveToBlocksLibrary: true },
    { name: 'New inner', type: 'New type', content: 'New inner text', tags: ['New inner tag'] },
  ),
  skillMd: '---\nname: new-name\ndescription: New description\n---\n# New title\n\nNew text',
  value: 'New value',
  runtime: false,
  hasDefault: true,
  hasChoices: false,
  choices: ['New choice', 'Another'],
  choiceLabels: ['New label'],
  choicesOnly: true,
  author: 'New author',
  aiTool: 'New tool',
  aiModel: 'New model',
  attachment: { filename: 'new.txt', mimeType: 'text/plain', dataBase64: 'TmV3' },
  saveMode: 'static',
  format: 'standard',
  folderId: ids.folder,
  parentId: ids.folder,
  libraryId: 'local',
  recursive: true,
  includeBlocks: true,
  ids: [ids.reader, ids.job],
  itemType: 'block',
  entityType: 'block',
  entityId: ids.reader,
})

/** What a tool is tried on, by the kind of item that it changes. */
const TARGETS: Record<ReturnType<typeof kindOfTarget>, keyof CardIds> = {
  block: 'reader',
  item: 'reader',
  prompt: 'text',
  folder: 'old',
  variable: 'variable',
  note: 'note',
  'expected output': 'expected',
}
/** Those that change prompts of several kinds, or of another one. */
const OTHER_TARGETS: Record<string, (keyof CardIds)[]> = {
  update_prompt: ['text', 'built', 'skill', 'document'],
  update_prompt_from_code: ['text', 'built'],
  update_prompt_set: ['set'],
  update_skill: ['skill'],
}
export const cardTargets = ({ name }: LibraryTool) =>
  OTHER_TARGETS[name] ?? [TARGETS[kindOfTarget(name, {})]]

/** Its fields alone, each with what the tool needs; emptied, where it can be; and all together. */
export function cardInputs(tool: LibraryTool, ids: CardIds, id: string): Fields[] {
  const { shape } = tool.input
  const known = { ...newValues(ids), id }
  const fields = Object.keys(shape)
  for (const field of fields)
    assert.ok(Object.hasOwn(known, field), `newValues needs a value for ${field}`)
  const needed = fields.filter((field) => !shape[field]!.safeParse(undefined).success)
  const pick = (names: string[]) =>
    Object.fromEntries(names.map((name) => [name, known[name as keyof typeof known]]))
  const given = fields.filter((field) => field !== 'id')
  const emptied = given.flatMap((field) => {
    const empty = ['', [], null].find((value) => shape[field]!.safeParse(value).success)
    return empty === undefined ? [] : [{ ...pick(needed), [field]: empty }]
  })
  const alone = given.map((field) => pick([...new Set([...needed, field])]))
  const inputs = [...alone, ...emptied, pick(fields)].map((input) => JSON.stringify(input))
  return [...new Set(inputs)]
    .map((input) => JSON.parse(input))
    .filter((input) => tool.input.safeParse(input).success)
}

/** Told by other words, or not the item's own. */
const NOT_SHOWN =
  /^(id|\w+At|include\w+|libraryId|scopedToPromptId|entity\w+|format|promptType|promptIds|skillFileCount|mimeType|size)$/

const IN_WORDS: Record<string, string> = {
  true: 'Yes',
  static: 'a text of its own',
  dynamic: 'blocks that it follows',
}

const filesOf = (id: string) =>
  getPromptFilesWithText(id)?.map(({ path, text, linkedName }) => ({
    path,
    text: linkedName ?? text,
  }))

/** Every word that the library shows, by the item and the field that it stands in. */
function shownWords(names: Map<unknown, string>): Map<string, string> {
  const items: Fields[] = [
    ...getBlocks(),
    ...getEmbeddedBlocks(),
    ...getPrompts().map((prompt) => ({ ...prompt, files: filesOf(prompt.id) })),
    ...getFolders(),
    ...getVariables(),
    ...getAllNotes('block'),
    ...getAllExpectedOutputs('block'),
  ]
  for (const { id, name } of items) names.set(id, String(name))
  const words = new Map<string, string>()
  const add = (path: string, value: unknown) => {
    if (value === null || value === undefined || value === '' || value === false) return
    if (typeof value !== 'object') {
      const word = names.get(value) ?? String(value)
      words.set(path, IN_WORDS[word] ?? word)
    } else {
      for (const [field, inner] of Object.entries(value)) {
        if (!NOT_SHOWN.test(field)) add(`${path}.${field}`, inner)
      }
    }
  }
  for (const { id, ...fields } of items) add(String(id), fields)
  return words
}

/** Makes a change, and gives what the library then shows and its card didn't, and the other way round. */
export async function untoldChanges(
  tool: LibraryTool,
  input: Fields,
): Promise<{ changes: number; untold: string[] }> {
  const given = new GivenItems()
  for (const item of [...getAllNotes('block'), ...getAllExpectedOutputs('block')]) given.note(item)
  const call = given.begin(tool, input, chatRequest)
  const describe = async () => {
    const card = await describeChange(tool, input, call)
    await call.tryOut()
    return card
  }
  // Nobody is asked about what is refused.
  const card = await describe().catch((error) => {
    if (error instanceof LibraryToolError) return null
    throw error
  })
  const names = new Map<unknown, string>()
  const before = shownWords(names)
  const { isError } = await call.run()
  if (isError) return { changes: 0, untold: [] }
  if (!card) return { changes: 0, untold: ['It was done without a card'] }
  const after = shownWords(names)

  const told = asOneText([card.action, ...card.changes.flatMap(Object.values)])
  // The digits of an id may be those of any number.
  const sent = asOneText([JSON.stringify(input).replace(/[-\da-f]{36}/g, '')])
  const isIn = (text: string, word: string) => text.includes(asOneText([word]))
  const isOnCard = (word: string) => isIn(told, withHiddenMarked(word))
  const untold: string[] = []
  // What was allowed has to happen, or be refused: the same call then finds nothing left to do.
  if (/^(update|rename)_(?!.*_code$)/.test(tool.name)) {
    const again = await describeChange(tool, input, given.begin(tool, input, chatRequest))
    for (const { label, before, after } of again.changes) {
      // Signs may be stored behind backslashes, and a SKILL.md is written anew.
      if (before?.replace(/[\\\s]+/g, '') !== after?.replace(/[\\\s]+/g, '')) {
        untold.push(`${label} isn’t ${after}, but ${before}`)
      }
    }
  }
  const wasThere = new Set([...before.keys()].map(idIn))
  const isGone = /^(delete|archive|restore|move)_/.test(tool.name)
  let changes = 0
  for (const path of new Set([...before.keys(), ...after.keys()])) {
    const [old, now] = [before.get(path), after.get(path)]
    if (old === now) continue
    changes += 1
    // What is new has defaults, and a copy is what it was copied from.
    const isDefault =
      now && !wasThere.has(idIn(path)) && !isIn(sent, JSON.stringify(now).slice(1, -1))
    const isTold = (!now || isOnCard(now) || isDefault) && (!old || isOnCard(old) || isGone)
    if (!isTold) untold.push(`${path.slice(36)}: ${old} → ${now}`)
  }
  return { changes, untold }
}

const idIn = (path: string) => path.slice(0, 36)

/** Signs that would be read as formats are stored behind backslashes. */
const asOneText = (texts: readonly (string | null)[]) =>
  texts.join('\n').replaceAll('\\', '').toLowerCase()
