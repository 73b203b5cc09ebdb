/**
 * What an approval card says. Whatever the call sends stands on it, unless the headline tells it
 * whole: a new tool or field needs no words of its own here.
 */
import { isPlainObject } from '../../isPlainObject.ts'
import { PERSONAL_LIBRARY_ID } from '../../items.ts'
import { READ_ONLY_FOR_AI_APPS, READER_CANNOT_EDIT } from '../../libraries.ts'
import { changedMeanwhile } from '../../saves/changedMeanwhile.ts'
import { sameValue } from '../../saves/sameValue.ts'
import { settleSave } from '../../saves/settleSave.ts'
import { pathSegment } from '../../schemas/ids.ts'
import { parseSkillMd } from '../../skills/readSkill.ts'
import { referencesIn } from '../../text/blocksCode.ts'
import type { ApprovalChange, ApprovalRequest } from '../chats.ts'
import { withNewerNames } from '../tools/handedBack.ts'
import { assertNothingElse, type Call, ownFields } from '../tools/otherFields.ts'
import { type CardFacts, type LibraryTool, LibraryToolError, type ToolCard } from '../tools/tool.ts'
import { argumentsOf, type ToolArguments } from '../words/arguments.ts'
import { chatToolInfo, kindOfTarget } from '../words/toolInfo.ts'
import { asRead } from './asRead.ts'
import { blocksCodeTexts } from './blocksCode.ts'
import { CardReader, type Fields } from './CardReader.ts'
import { withConsequences } from './consequences.ts'
import { type FieldText, fieldTexts } from './fieldTexts.ts'
import { quoted, withHiddenMarked } from './names.ts'

/** These say what is changed, not how. */
const ADDRESS = new Set(['id', 'entityId', 'entityType', 'itemType'])

/** What of a block or variable stands in the texts that use it. */
const IN_ITS_USERS = new Set(['content', 'name', 'type', 'value'])

/**
 * Fails where the person would be asked for something that can't be saved, or that no card can show:
 * the library refuses it, the item can't be read, or somebody has changed it since the model read it.
 */
export async function describeChange(
  tool: LibraryTool,
  input: unknown,
  call: Call,
): Promise<ApprovalRequest> {
  await assertNothingElse(tool, input, call)
  const { request, known } = call
  const reader = new CardReader(request, call.shown)
  const args = withNewerNames(ownFields(tool, input))
  const does = chatToolInfo(tool.name)?.ask?.does ?? 'Change'
  const kind = kindOfTarget(tool.name, args)
  const target = args.id ?? args.entityId
  const item = target === undefined ? null : await reader.needed(kind, target)
  const facts = await factsOf(kind, args, item, reader)
  const card = (await tool.card?.(args, facts)) ?? usualCard(does, facts)

  // What is made or added is compared with nothing.
  const stored = args.id === undefined || card.isNew ? {} : (item ?? {})
  const sent = Object.entries(args).filter(
    ([field]) => !ADDRESS.has(field) && !Object.hasOwn(card.instead ?? {}, field),
  )
  const began = (typeof args.id === 'string' && known(args.id)) || stored
  const settled = asSettled(sent, began, stored)
  await assertNotOvertaken(args, began, stored, { known, reader })
  const changes = await changesOf(Object.fromEntries(settled), stored, reader)
  const shown = changes.filter(
    ({ key, after }) => !card.tells?.includes(key) || !isTold(after, card.action),
  )
  const others = Object.values(card.instead ?? {}).filter((change) => change !== null)
  const isText = ({ key }: Change) => key === 'content' || key === 'staticText'
  const text = item && !shown.some(isText) ? await reader.textOfTwin(kind, item) : null
  if (text !== null) {
    const [before, after] = does === 'Delete' ? [text, null] : [null, text]
    others.push({ label: `Text of this ${kind}`, before, after })
  }
  // They change along, also where the person has asked about one of them.
  const changesUsers =
    kind === 'block' || kind === 'variable'
      ? does === 'Delete' || shown.some(({ key }) => IN_ITS_USERS.has(key))
      : kind === 'prompt' && does === 'Delete'
  if (typeof stored.id === 'string' && changesUsers) {
    const users =
      kind === 'variable' ? await reader.usersOfVariable(stored) : await reader.usersOf([stored.id])
    if (users) others.push(users)
  }
  return {
    action: withHiddenMarked(card.action),
    changes: [...shown, ...others].map(({ label, before, after }) => ({
      label: withHiddenMarked(label),
      before: before && withHiddenMarked(before),
      after: after && withHiddenMarked(after),
    })),
  }
}

/** What others have done since the model read the item stays, where the save can leave it alone. */
function asSettled(
  sent: readonly [field: string, value: unknown][],
  began: Fields,
  stored: Fields,
  place = '',
): [field: string, value: unknown][] {
  const isKept = ([field]: readonly [string, unknown]) => Object.hasOwn(stored, field)
  const save = { ...Object.fromEntries(sent.filter(isKept)), began }
  const { patch, overtaken } = settleSave(save, stored)
  const others = Object.entries(overtaken).map(([field, value]) => [`${place}${field}`, value])
  if (others.length > 0) {
    throw new LibraryToolError(409, changedMeanwhile(Object.fromEntries(others)))
  }
  const kept = Object.entries(patch).filter(([, value]) => value !== undefined)
  return [...kept, ...sent.filter((entry) => !isKept(entry))]
}

/** Code holds the texts of a prompt's own blocks, and a SKILL.md those of a Skill. */
async function assertNotOvertaken(
  { code, skillMd }: ToolArguments,
  began: Fields,
  stored: Fields,
  { known, reader }: { known: Call['known']; reader: CardReader },
) {
  for (const { id, ...words } of referencesIn(code)) {
    const block = await reader.item('block', id)
    if (!block?.scopedToPromptId) continue
    asSettled(Object.entries(words), known(id) ?? block, block, `blocks.${id}.`)
  }
  const parsed = parseSkillMd(String(skillMd))
  if (skillMd === undefined || !parsed.ok) return
  const { description, fields: skill, instructions: staticText } = parsed
  asSettled(Object.entries({ description, skill, staticText }), began, stored)
}

function usualCard(does: string, { item, kind, place }: CardFacts): ToolCard {
  const isPlaced = kind === 'variable' || ['Create', 'Copy', 'Delete'].includes(does)
  return {
    action: `${does} ${item}${isPlaced ? place : ''}`,
    tells: does === 'Create' ? ['name', 'libraryId'] : [],
    isNew: does === 'Copy',
  }
}

function isTold(text: string | null, action: string): boolean {
  return text === null || action.includes(text)
}

async function factsOf(
  kind: string,
  args: ToolArguments,
  item: Fields | null,
  reader: CardReader,
): Promise<CardFacts> {
  // What is new is named by the call; it may be a comment on an item that is there.
  const { name } = item ?? (args.id === undefined ? args : {})
  const folderId = args.folderId === undefined ? args.parentId : args.folderId
  const folder = folderId ? await reader.needed('folder', folderId) : null
  const library = args.libraryId ?? folder?.libraryId ?? item?.libraryId ?? PERSONAL_LIBRARY_ID
  const found = await reader.needed('library', library)
  assertMayChange(found, args)
  const twinFolder = item && (await reader.folderOfTwin(kind, item))
  const inFolder = twinFolder ? ` in folder ${quoted(twinFolder)}` : ''
  const libraryWords = `library ${quoted(String(found.name))}`
  // One's own library goes without saying, but where what is new, or a name, may mean one of several.
  const isPlaceTold =
    library !== PERSONAL_LIBRARY_ID ||
    (item
      ? kind === 'variable' && (await reader.hasTwinVariable(item))
      : (await reader.list('/libraries')).length > 1)
  return {
    item:
      typeof name === 'string' ? `${kind} ${quoted(name)}${inFolder}` : `${article(kind)} ${kind}`,
    name: typeof name === 'string' ? quoted(name) : null,
    kind,
    stored: item,
    to: folder ? `to folder ${quoted(String(folder.name))}` : 'out of its folder',
    library: libraryWords,
    place: isPlaceTold ? ` in ${libraryWords}` : '',
    list: (path) => reader.list(path),
    usersOf: (ids) => reader.usersOf(ids),
  }
}

/** What readers may set, too: it is theirs alone. */
const OWN_MARKS = new Set(['rating', 'favorite'])

function assertMayChange(library: Fields, args: ToolArguments) {
  const fields = Object.keys(args).filter((field) => !ADDRESS.has(field))
  const isOwnMark = fields.length > 0 && fields.every((field) => OWN_MARKS.has(field))
  const { aiAppAccess } = argumentsOf(library.settings)
  if (library.role === 'reader' && !isOwnMark) throw new LibraryToolError(403, READER_CANNOT_EDIT)
  if (aiAppAccess === 'read-only') throw new LibraryToolError(403, READ_ONLY_FOR_AI_APPS)
}

type Change = ApprovalChange & { key: string }

/** `stored` is what the item holds so far. */
async function changesOf(
  args: ToolArguments,
  stored: Fields,
  reader: CardReader,
): Promise<Change[]> {
  const before: FieldText[] = []
  const after: FieldText[] = []
  for (const [field, value] of Object.entries(withConsequences(args, stored))) {
    if (field === 'code') {
      const texts = await blocksCodeTexts(value, args.saveMode, stored, reader)
      before.push(...texts.before)
      after.push(...texts.after)
      continue
    }
    const key = STORED_AS[field] ?? field
    const old = await storedValue(key, stored, reader)
    const sent = key === 'promptSteps' ? asSteps(value) : value
    const [was, will] = isBlockText(key, stored) ? asRead(old, sent) : [old, sent]
    after.push(...(await fieldTexts(key, will, reader)))
    const isOff = typeof value === 'boolean' && old === undefined
    before.push(...(await fieldTexts(key, isOff ? false : was, reader)))
  }
  return changesBetween(before, after)
}

function isBlockText(field: string, stored: Fields): boolean {
  if (field === 'content') return Object.hasOwn(stored, 'scopedToPromptId')
  return field === 'staticText' && stored.kind === 'prompt'
}

/** Where an item keeps what a call names otherwise. */
const STORED_AS: Readonly<Record<string, string>> = {
  promptIds: 'promptSteps',
  steps: 'promptSteps',
}

/** Models hand a step back with the name and kind of its prompt, which no set changes. */
function asSteps(steps: unknown): unknown {
  if (!Array.isArray(steps)) return steps
  return steps.map((step) => {
    if (!isPlainObject(step)) return { promptId: step }
    const { promptId, includeStep, includeName } = step
    return { promptId, includeStep, includeName }
  })
}

async function storedValue(field: string, stored: Fields, reader: CardReader): Promise<unknown> {
  const { id } = stored
  if (typeof id !== 'string' || (field !== 'files' && field !== 'skillMd')) return stored[field]
  if (field === 'files') return reader.list(`/prompts/${pathSegment(id)}/files?withText=1`)
  return argumentsOf(await reader.read(`/skills/${pathSegment(id)}`)).skillMd
}

function changesBetween(before: readonly FieldText[], after: readonly FieldText[]): Change[] {
  const old = new Map(before.map((entry) => [entry.key, entry]))
  const keys = new Set(after.map(({ key }) => key))
  const gone = before.filter(({ key }) => !keys.has(key)).map((entry) => ({ ...entry, text: null }))
  return [...after, ...gone].flatMap(({ key, label, text, ids = [] }) => {
    const { text: was = null, ids: others = [] } = old.get(key) ?? {}
    if (text !== was) return { key, label, before: was, after: text }
    return sameValue(ids, others) ? [] : { key, label, before: was, after: `${text} (another one)` }
  })
}

function article(word: string): string {
  return /^[aeiou]/i.test(word) ? 'an' : 'a'
}
