/**
 * What the fields of an item say, in words for the person. Every field has words, also one that
 * nobody has named here: an approval card is made of whatever a call sends.
 */
import { isPlainObject } from '../../isPlainObject.ts'
import { textsOf } from '../../json/textsOf.ts'
import { counted } from '../../text/counted.ts'
import { withTag } from '../../text/tags.ts'
import type { CardReader } from './CardReader.ts'

/**
 * The key is the same before and after a change; a null text is nothing. `ids` are those of the items
 * that it names: others may have the same names.
 */
export type FieldText = { key: string; label: string; text: string | null; ids?: readonly string[] }

type Fields = Readonly<Record<string, unknown>>

const LABELS: Readonly<Record<string, string>> = {
  content: 'Text',
  staticText: 'Text',
  skillMd: 'SKILL.md',
  parentId: 'Folder',
  promptType: 'Type',
  promptSteps: 'Steps',
  blockRefs: 'Blocks',
  saveMode: 'Kept as',
  maxCharCount: 'Character limit',
  runtime: 'Ask me each time',
  hasDefault: 'Use a default value',
  hasChoices: 'Choose from a list',
  choices: 'Values of the list',
  choiceLabels: 'Labels of the values',
  choicesOnly: 'Only allow values from the list',
  aiTool: 'AI tool',
  aiModel: 'AI model',
  allowedTools: 'Allowed tools',
  extra: 'Other fields',
}

/** Fields that hold ids, and of what. */
const KINDS_OF_IDS: Readonly<Record<string, string>> = {
  folderId: 'folder',
  parentId: 'folder',
  libraryId: 'library',
  blockId: 'block',
  promptId: 'prompt',
  documentId: 'prompt',
  linkedPromptId: 'prompt',
}

const SAVE_MODES: Readonly<Record<string, string>> = {
  static: 'a text of its own',
  dynamic: 'blocks that it follows',
}

export async function fieldTexts(
  field: string,
  value: unknown,
  reader: CardReader,
): Promise<FieldText[]> {
  // A file by itself: a script among harmless texts must not be overlooked.
  if (field === 'files') return filesTexts(value, reader)
  if (field === 'skill') {
    const parts = Object.entries(isPlainObject(value) ? value : {})
    const texts = parts.map(async ([part, value]) => {
      const label = part === 'name' ? 'Skill name' : labelOf(part)
      return { key: `skill ${part}`, label, text: await inWords(part, value, reader) }
    })
    return Promise.all(texts)
  }
  const text = await inWords(field, value, reader)
  return [{ key: field, label: labelOf(field), text, ids: idsNamed(field, value) }]
}

function idsNamed(field: string, value: unknown): string[] {
  if (Array.isArray(value)) return value.flatMap((entry) => idsNamed(field, entry))
  if (isPlainObject(value)) return Object.entries(value).flatMap(([part, id]) => idsNamed(part, id))
  return Object.hasOwn(KINDS_OF_IDS, field) && typeof value === 'string' ? [value] : []
}

/** "maxTokens" reads as "Max tokens", where nobody has named it better. */
function labelOf(field: string): string {
  if (Object.hasOwn(LABELS, field)) return LABELS[field]!
  const words = field.replace(/Ids?$/, '').replace(/[A-Z]/g, (letter) => ` ${letter.toLowerCase()}`)
  return words.charAt(0).toUpperCase() + words.slice(1)
}

async function inWords(field: string, value: unknown, reader: CardReader): Promise<string | null> {
  if (value === null || value === undefined) return null
  if (typeof value === 'boolean') return value ? 'Yes' : 'No'
  if (typeof value === 'string') {
    const kind = KINDS_OF_IDS[field]
    if (kind) return nameInWords(kind, value, reader)
    if (field === 'saveMode') return SAVE_MODES[value] ?? value
    return value === '' ? null : value
  }
  if (Array.isArray(value)) {
    const entries = asSaved(field, value).map((entry) => entryInWords(field, entry, reader))
    return listed(await Promise.all(entries))
  }
  if (!isPlainObject(value)) return String(value)
  if (field === 'attachment') return attachmentInWords(value)
  const parts = Object.entries(value).map(([name, part]) => `${name}: ${plain(part)}`)
  return parts.length > 0 ? parts.join('\n') : null
}

function asSaved(field: string, list: readonly unknown[]): readonly unknown[] {
  if (field === 'tags') return textsOf(list).reduce<readonly string[]>(withTag, [])
  // A list of labels says the same with and without those that are missing at its end.
  if (field === 'choiceLabels')
    return list.slice(0, list.findLastIndex((entry) => entry !== '') + 1)
  return list
}

async function entryInWords(field: string, entry: unknown, reader: CardReader): Promise<string> {
  // What has a comma is still one tag.
  if (typeof entry === 'string' && /[,\n]/.test(entry)) return `"${entry}"`
  if (!isPlainObject(entry)) return (await inWords(field, entry, reader)) ?? '(empty)'
  const parts = Object.entries(entry).filter(([part]) => !Object.hasOwn(HEADING_PARTS, part))
  const texts = await Promise.all(parts.map(([part, value]) => inWords(part, value, reader)))
  const heading = field === 'promptSteps' ? missingHeading(entry) : shownHeading(entry)
  return [...texts, heading].filter((text) => text !== null).join(', ')
}

/** What a block or step can show above its text. */
const HEADING_PARTS: Readonly<Record<string, string>> = {
  includeStep: 'number',
  includeName: 'name',
  includeType: 'type',
}

export function shownHeading(use: Fields): string | null {
  return headingNote('with', use, true)
}

/** A step shows all of it, unless it says otherwise. */
function missingHeading(step: Fields): string | null {
  return headingNote('without', step, false)
}

function headingNote(word: string, use: Fields, wanted: boolean): string | null {
  const parts = Object.entries(HEADING_PARTS).filter(([part]) => use[part] === wanted)
  return parts.length > 0 ? `${word} its ${parts.map(([, name]) => name).join(' and ')}` : null
}

export async function nameInWords(kind: string, id: string, reader: CardReader): Promise<string> {
  const item = await reader.item(kind, id)
  if (typeof item?.name !== 'string') return `a ${kind} that can't be read (${id})`
  const text = await reader.textOfTwin(kind, item)
  return text === null ? `"${item.name}"` : `"${item.name}", the one with the text "${text}"`
}

/** One entry a line, unless all are short words such as tags. */
export function listed(entries: readonly string[]): string | null {
  if (entries.length === 0) return null
  const areShort = entries.every((entry) => entry.length <= 40 && !/[,\n]/.test(entry))
  return entries.join(areShort ? ', ' : '\n')
}

function plain(value: unknown): string {
  return typeof value === 'string' ? value : JSON.stringify(value)
}

function filesTexts(value: unknown, reader: CardReader): Promise<FieldText[]> {
  const files = Array.isArray(value) ? value.filter(isPlainObject) : []
  const names = new Map<string, number>()
  const texts = files.map(async ({ path, text, documentId, linkedPromptId }) => {
    const name = plain(path)
    const place = names.get(name) ?? 0
    names.set(name, place + 1)
    const linked = documentId ?? linkedPromptId
    const words =
      typeof linked === 'string'
        ? `The document ${await nameInWords('prompt', linked, reader)}`
        : plain(text) || '(an empty file)'
    const ids = textsOf([linked])
    return { key: `file ${place} ${name}`, label: `File ${name}`, text: words, ids }
  })
  return Promise.all(texts)
}

function attachmentInWords({ filename, dataBase64 }: Fields): string {
  const bytes = Math.floor((plain(dataBase64).length * 3) / 4)
  return `${plain(filename)}, ${counted(Math.ceil(bytes / 1024), 'kilobyte')}`
}
