/**
 * What a call sends beside the fields of its tool. Models hand back whole what the tools gave them,
 * with a word changed, and say twice what the tool's name says: that is no fault. Anything else would
 * be dropped without a word, and the model would believe it done.
 */

import { textsOf } from '../../json/textsOf.ts'
import { sameValue } from '../../saves/sameValue.ts'
import { PromptPatchSchema } from '../../schemas/prompts.ts'
import { unknownMembers } from '../../text/blocksCode.ts'
import { CardReader, type Fields } from '../cards/CardReader.ts'
import { argumentsOf } from '../words/arguments.ts'
import { kindOfTarget } from '../words/toolInfo.ts'
import { type ApiRequest, isEmpty, type Known, type LibraryTool, LibraryToolError } from './tool.ts'

export type Call = {
  request: ApiRequest
  known: Known
  /** What its card says of other items, which may change before the answer comes. */
  shown?: Map<string, Promise<string | null>>
}

export const FORMAT_STAYS =
  "A prompt's format can't be changed: a Markdown document stays a Markdown document, and an ordinary prompt stays an ordinary prompt. To get the other kind, save a new one with create_prompt."

const CHANGED_ELSEWHERE: Readonly<Record<string, string>> = {
  format: FORMAT_STAYS,
  libraryId: 'To move it to another library, use move_to_library.',
  archivedAt: 'To archive it or bring it back, use the archive and restore tools.',
}

/** The library keeps these by itself: an older value says nothing. */
const KEPT_BY_ITSELF = /^(created|updated|warnings$)/

/** Each tells the steps of a prompt set. */
const STEPS = ['promptIds', 'promptSteps', 'steps']

/** A SKILL.md says these of its Skill. */
const TOLD_BY_SKILL_MD = new Set(['name', 'description', 'folderName'])

export async function assertNothingElse(
  tool: LibraryTool,
  input: unknown,
  { request, known }: Call,
): Promise<void> {
  const given = argumentsOf(input)
  const others = fieldsBeside(tool, given)
  const inCode = typeof given.code === 'string' ? unknownMembers(given.code) : []
  if (Object.keys(others).length === 0 && inCode.length === 0) return

  const reader = new CardReader(request)
  const kind = kindOfTarget(tool.name, given)
  const stored = await reader.item(kind, given.id ?? given.entityId)
  const told = [...textsOf([given.id]), ...textsOf(given.ids)].map(known)
  const unsaid = unsaidIn(others, [stored, ...told, { itemType: kind, entityType: kind, kind }])
  if (unsaid.length > 0) throw new LibraryToolError(400, refusalOf(tool, unsaid, stored))

  for (const { place, id, members } of inCode) {
    // A new block stands in its prompt's library, wherever its words were copied from.
    const { libraryId } = members
    const block = id === undefined ? { ...given, libraryId } : await reader.item('block', id)
    const [member] = unsaidIn(members, [block, typeof id === 'string' ? known(id) : null])
    if (member !== undefined) {
      throw new LibraryToolError(400, `${place} has no member \`${member}\`, so nothing was done.`)
    }
  }
}

/** For a tool that only reads: it answers all the same, and says what it has left out. */
export function noteOnOthers(tool: LibraryTool, input: unknown, { known }: Call): string | null {
  const given = argumentsOf(input)
  const told = typeof given.id === 'string' ? known(given.id) : null
  const unsaid = unsaidIn(fieldsBeside(tool, given), [told])
  return unsaid.length === 0 ? null : `${hasNone(tool, unsaid)}: this is the answer without it.`
}

/** Only the fields that the tool has. Where the steps of a set are sent, an empty list of them is none. */
export function ownFields({ input: { shape } }: LibraryTool, input: unknown): Fields {
  const given = argumentsOf(input)
  const hasSteps = STEPS.some((field) => !isEmpty(given[field]))
  const own = Object.entries(given).filter(
    ([field, value]) =>
      Object.hasOwn(shape, field) && !(hasSteps && STEPS.includes(field) && isEmpty(value)),
  )
  return Object.fromEntries(own)
}

function fieldsBeside({ input: { shape } }: LibraryTool, given: Fields): Fields {
  const skillMd = typeof given.skillMd === 'string' ? onOneLine(given.skillMd) : null
  const isInSkillMd = (field: string, value: unknown) =>
    TOLD_BY_SKILL_MD.has(field) && typeof value === 'string' && skillMd?.includes(onOneLine(value))
  const others = Object.entries(given).filter(
    ([field, value]) => !Object.hasOwn(shape, field) && !isInSkillMd(field, value),
  )
  return Object.fromEntries(others)
}

/** The names of those that say something, and something else than the library or the model's reading. */
function unsaidIn(fields: Fields, said: readonly (Fields | null)[]): string[] {
  const unsaid = Object.entries(fields).filter(
    ([field, value]) =>
      !KEPT_BY_ITSELF.test(field) &&
      !isEmpty(value) &&
      value !== false &&
      !said.some((item) => item && sameValue(value, item[field])),
  )
  return unsaid.map(([field]) => field)
}

function refusalOf(tool: LibraryTool, fields: readonly string[], stored: Fields | null) {
  const [words] = stored ? fields.flatMap((field) => CHANGED_ELSEWHERE[field] ?? []) : []
  if (words) return words
  if (tool.input.shape.skillMd && fields.every((field) => TOLD_BY_SKILL_MD.has(field))) {
    return `${hasNone(tool, fields)}, so nothing was done. Write it in the front matter of \`skillMd\`.`
  }
  const isOfPrompt = fields.every((field) => Object.hasOwn(PromptPatchSchema.shape, field))
  const isForOther = stored?.saveMode && isOfPrompt && tool.name !== 'update_prompt'
  const hint = isForOther ? ' Use update_prompt for that.' : ''
  return `${hasNone(tool, fields)}, so nothing was done.${hint}`
}

function hasNone({ name }: LibraryTool, fields: readonly string[]): string {
  return `${name} has no field ${fields.map((field) => `\`${field}\``).join(', ')}`
}

function onOneLine(text: string): string {
  return text.replace(/\s+/g, ' ').trim()
}
