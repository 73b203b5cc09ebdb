/** What a person and somebody else have written of the same thing, as texts to be read. */

import { isPlainObject } from '../../../shared/isPlainObject.ts'
import type { Prompt, Variable } from '../../../shared/items.ts'
import { writtenText } from '../../../shared/markdown/writtenText.ts'
import {
  codeEntries,
  fieldsWith,
  type Overtaken,
  wantedOf,
} from '../../../shared/saves/overtaken.ts'
import type { Begun } from '../../../shared/schemas/began.ts'
import type { BlockLookup } from '../prompts/useBlocksById.ts'

export interface OvertakenText {
  key: string
  label: string
  mine: string
  /** As it is stored now; empty where it is gone. */
  stored: string
}

/** Of any item. Null: it is gone. */
type Fields = { [Field in keyof (Prompt & Variable)]?: (Prompt & Variable)[Field] | null }

/** A block of a composition; its words where the save brings any. */
interface NamedBlock {
  id?: string
  name?: string | undefined
  content?: string | undefined
}

const LABELS: Readonly<Record<string, string>> = {
  content: 'Text',
  staticText: 'Text',
  maxCharCount: 'Character limit',
  promptSteps: 'Steps',
  parentId: 'Folder',
  folderId: 'Folder',
  'skill.name': 'Name in the front matter',
  'skill.allowedTools': 'Allowed tools',
}

export function overtakenTexts(
  save: Begun<object>,
  overtaken: Overtaken,
  blocks: BlockLookup,
  /** Its text comes from the block editor, whose backslashes nobody should read. */
  isFormatted: boolean,
): OvertakenText[] {
  const read = isFormatted ? writtenText : (text: string) => text
  const now: Fields = { ...save.began, ...overtaken }
  const wanted: Fields = { ...save.began, ...save }
  const texts = new Map<string, OvertakenText>()
  const add = (key: string, label: string, mine: string, stored: string) =>
    texts.set(key, { key, label, mine, stored })
  for (const [path, stored] of Object.entries(overtaken)) {
    const together = fieldsWith(path)
    if (together.includes('staticText')) {
      const composition = 'code' in save ? codeEntries(save) : refsOf(wanted)
      const mine = contentText(wanted, composition, blocks, read)
      add('content', 'Text', mine, contentText(now, refsOf(now), blocks, read))
    } else if (together.includes('value')) {
      add('value', 'Value', variableText(wanted), variableText(now))
    } else {
      const texts = [wantedOf(save, path), stored].map(valueText)
      const [mine, other] = /^(blocks\..+\.)?content$/.test(path) ? texts.map(read) : texts
      add(path, labelOf(path, blocks), mine, other)
    }
  }
  return [...texts.values()]
}

/** The blocks whose words these texts need. */
export function blocksToRead(save: Begun<object>, overtaken: Overtaken): string[] {
  const mine = codeEntries(save).flatMap((entry) => (entry.kind === 'reference' ? entry.id : []))
  const refs = [save as Fields, overtaken].flatMap(refsOf)
  return [...new Set([...mine, ...refs.map(({ id }) => id)])]
}

function refsOf({ blockRefs }: Fields) {
  return (blockRefs ?? []).map(({ blockId }) => ({ id: blockId }))
}

function contentText(
  { saveMode, staticText }: Fields,
  composition: readonly NamedBlock[],
  blocks: BlockLookup,
  read: (text: string) => string,
): string {
  if (saveMode === 'static') return read(staticText ?? '')
  return composition
    .map(({ id = '', name, content }) => {
      const block = blocks.get(id)?.block
      return `${name ?? block?.name ?? 'A block'}:\n${writtenText(content ?? block?.content ?? '')}`
    })
    .join('\n\n')
}

function variableText(variable: Fields): string {
  const { value, runtime, hasDefault, hasChoices, choices, choiceLabels } = variable
  const lines = (choices ?? []).map((choice, index) => {
    const label = choiceLabels?.[index]
    return label ? `- ${label}: ${choice}` : `- ${choice}`
  })
  return [
    ...(runtime ? ['Asked each time'] : []),
    ...(runtime && hasChoices ? lines : []),
    ...(!runtime || hasDefault ? [value ?? ''] : []),
  ].join('\n')
}

function labelOf(path: string, blocks: BlockLookup): string {
  const [field = '', blockId = '', word = 'heading'] = path.split('.')
  if (field === 'blocks' || field === 'blockRefs') {
    const name = blocks.get(blockId)?.block.name ?? 'A block'
    return word === 'content' ? name : `${name}, ${word}`
  }
  // Files and metadata have names of their own.
  const ownName = /^(?:files|skill\.metadata|skill\.extra)\.(.+)$/s.exec(path)?.[1]
  const fieldName = path.slice(path.lastIndexOf('.') + 1)
  return (
    LABELS[path] ??
    LABELS[field] ??
    ownName ??
    fieldName.charAt(0).toUpperCase() + fieldName.slice(1)
  )
}

function valueText(value: unknown): string {
  if (value == null) return ''
  if (!isPlainObject(value)) return typeof value === 'string' ? value : JSON.stringify(value)
  if ('documentId' in value) return 'A linked document'
  // What the heading of a block or step shows.
  const { includeStep, includeName, includeType } = value
  return [includeStep && 'Number', includeName && 'Name', includeType && 'Type']
    .filter(Boolean)
    .join(', ')
}
