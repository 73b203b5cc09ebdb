/** A prompt keeps its format for good. Computers with an older version know none, and send "standard". */

import type { PromptFormat } from '../../../shared/items.ts'
import { parseJson } from '../../../shared/json/parseJson.ts'
import { deriveCategory, isKindWord } from '../../../shared/text/categories.ts'
import {
  parseStoredChoiceList,
  relabelChoices,
  storedChoiceLabels,
} from '../../../shared/text/choices.ts'
import { UNREADABLE } from '../../storage/encryption.ts'
import type { Row } from '../../storage/records.ts'
import { plainValue } from './columns.ts'
import { KINDS } from './kinds.ts'

/** Only ever grows, so that all computers come to the same whatever the order of the changes. */
export function mergeFormat(...formats: unknown[]): PromptFormat {
  if (formats.includes('markdown')) return 'markdown'
  return formats.includes('set') ? 'set' : 'standard'
}

/** Whether a prompt of the format can be saved that way. */
export function fitsFormat(format: PromptFormat, saveMode: unknown): boolean {
  if (format === 'markdown') return saveMode === 'static'
  return format === 'set' ? saveMode === 'dynamic' : true
}

/** The category that a change from before there were categories leaves behind. */
export function olderPcCategory(
  row: Record<string, unknown>,
  stored: Row | null,
  format: PromptFormat,
): string {
  const type = String(row.prompt_type)
  if (!stored) return deriveCategory(format, type)
  const storedType = String(stored.prompt_type)
  if (type !== storedType && !isKindWord(type)) return type
  return typeof stored.category === 'string' ? stored.category : deriveCategory(format, storedType)
}

/** The labels that stay when a change from before there were labels brings a list of choices. */
export function olderPcChoiceLabels(choices: unknown, stored: Row | null): string {
  if (!stored) return ''
  const [before, labels] = ['choices', 'choice_labels'].map((column) =>
    plainValue(KINDS.variable, column, stored[column]),
  )
  if (before === UNREADABLE || labels === UNREADABLE) return ''
  const values = parseJson(String(choices))
  if (!Array.isArray(values)) return ''
  const previous = parseStoredChoiceList(before as string, labels as string)
  return storedChoiceLabels(relabelChoices(values, previous))
}
