/**
 * What a call sends beside the fields of its tool. Models hand back whole what the tools gave them,
 * with a word changed, so it is no fault while it says what is there. Anything else would be dropped
 * without a word, and the model would believe it done.
 */

import { sameValue } from '../../saves/sameValue.ts'
import { PromptPatchSchema } from '../../schemas/prompts.ts'
import { CardReader, type Fields } from '../cards/CardReader.ts'
import { argumentsOf } from '../words/arguments.ts'
import { kindOfTarget } from '../words/toolInfo.ts'
import { type ApiRequest, type LibraryTool, LibraryToolError } from './tool.ts'

export type Call = {
  request: ApiRequest
  /** What the model was told of an item before it made the call. */
  known: (id: string) => Fields | null
}

export const FORMAT_STAYS =
  "A prompt's format can't be changed: a Markdown document stays a Markdown document, and an ordinary prompt stays an ordinary prompt. To get the other kind, save a new one with create_prompt."

const CHANGED_ELSEWHERE: Readonly<Record<string, string>> = {
  format: FORMAT_STAYS,
  libraryId: 'To move it to another library, use move_to_library.',
  archivedAt: 'To archive it or bring it back, use the archive and restore tools.',
}

/** The library keeps these by itself: an older value says nothing. */
const KEPT_BY_ITSELF = /^(created|updated)/

export async function assertNothingElse(
  tool: LibraryTool,
  input: unknown,
  { request, known }: Call,
): Promise<void> {
  const given = argumentsOf(input)
  const others = Object.keys(given).filter(
    (field) =>
      !Object.hasOwn(tool.input.shape, field) &&
      !KEPT_BY_ITSELF.test(field) &&
      !isEmpty(given[field]),
  )
  if (others.length === 0) return
  const { id } = given
  const stored = await new CardReader(request, known).item(kindOfTarget(tool.name, given), id)
  const told = typeof id === 'string' ? known(id) : null
  const changed = others.filter(
    (field) => ![stored, told].some((item) => item && sameValue(given[field], item[field])),
  )
  if (changed.length > 0) throw new LibraryToolError(400, refusalOf(tool, changed, stored))
}

/** Only the fields that the tool has. */
export function ownFields({ input: { shape } }: LibraryTool, input: unknown): Fields {
  const own = Object.entries(argumentsOf(input)).filter(([field]) => Object.hasOwn(shape, field))
  return Object.fromEntries(own)
}

function refusalOf({ name }: LibraryTool, fields: readonly string[], stored: Fields | null) {
  const [words] = stored ? fields.flatMap((field) => CHANGED_ELSEWHERE[field] ?? []) : []
  if (words) return words
  const listed = fields.map((field) => `\`${field}\``).join(', ')
  const isOfPrompt = fields.every((field) => Object.hasOwn(PromptPatchSchema.shape, field))
  const isForOther = stored?.saveMode && isOfPrompt && name !== 'update_prompt'
  const hint = isForOther ? ' Use update_prompt for that.' : ''
  return `${name} has no field ${listed}, so nothing was done.${hint}`
}

function isEmpty(value: unknown): boolean {
  return value == null || value === '' || sameValue(value, [])
}
