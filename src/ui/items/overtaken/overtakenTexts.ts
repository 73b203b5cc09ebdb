/** What a person and somebody else have written of the same thing, as texts to be read. */

import { isPlainObject } from '../../../shared/isPlainObject.ts'
import type { Prompt, Variable } from '../../../shared/items.ts'
import {
  codeEntries,
  fieldsWith,
  type Overtaken,
  wantedOf,
} from '../../../shared/saves/overtaken.ts'
import type { Begun } from '../../../shared/schemas/began.ts'
import type { BlockLookup } from '../prompts/useBlocksById.ts'

export interface OvertakenText {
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
  'skill.allowedTools': 'Allowed tools',
}

export function overtakenTexts(
  save: Begun<object>,
  overtaken: Overtaken,
  blocks: BlockLookup,
): OvertakenText[] {
  const now: Fields = { ...save.began, ...overtaken }
  const wanted: Fields = { ...save.began, ...save }
  const texts = new Map<string, OvertakenText>()
  for (const [path, stored] of Object.entries(overtaken)) {
    const together = fieldsWith(path)
    if (together.includes('staticText')) {
      const composition = 'code' in save ? codeEntries(save) : refsOf(wanted)
      const mine = contentText(wanted, composition, blocks)
      texts.set('content', { label: 'Text', mine, stored: contentText(now, refsOf(now), blocks) })
    } else if (together.includes('value')) {
      const mine = variableText(wanted)
      texts.set('value', { label: 'Value', mine, stored: variableText(now) })
    } else {
      const mine = valueText(wantedOf(save, path))
      texts.set(path, { label: labelOf(path, blocks), mine, stored: valueText(stored) })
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
): string {
  if (saveMode === 'static') return staticText ?? ''
  return composition
    .map(({ id = '', name, content }) => {
      const block = blocks.get(id)?.block
      return `${name ?? block?.name ?? 'A block'}:\n${content ?? block?.content ?? ''}`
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

/** `skill.metadata.team` is "Team", and a word of a block stands after its name. */
function labelOf(path: string, blocks: BlockLookup): string {
  const [field, blockId = '', word = 'heading'] = path.split('.')
  if (field === 'blocks' || field === 'blockRefs') {
    const name = blocks.get(blockId)?.block.name ?? 'A block'
    return word === 'content' ? name : `${name}, ${word}`
  }
  const name = path.replace(/^(skill\.metadata|skill\.extra|skill|files)\./, '')
  return (
    LABELS[field === 'promptSteps' ? field : path] ?? name.charAt(0).toUpperCase() + name.slice(1)
  )
}

function valueText(value: unknown): string {
  if (value == null) return ''
  if (!isPlainObject(value)) return typeof value === 'string' ? value : JSON.stringify(value)
  // What the heading of a block or step shows.
  const { includeStep, includeName, includeType } = value
  return [includeStep && 'Number', includeName && 'Name', includeType && 'Type']
    .filter(Boolean)
    .join(', ')
}
