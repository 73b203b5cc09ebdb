/** How the writer of a refused save goes on, once both versions are read. */

import type { Begun } from '../schemas/began.ts'
import { type BlocksCodeEntry, parseBlocksCode } from '../text/blocksCode.ts'
import { membersOf } from './members.ts'
import { TOGETHER } from './settleSave.ts'

/** The present value of each thing that both have changed, as the refusal names it. */
export type Overtaken = Readonly<Record<string, unknown>>

/** The same save, which now puts the writer's own in the place of what is there. */
export function replaceOvertaken<Patch extends object>(
  save: Begun<Patch>,
  overtaken: Overtaken,
): Begun<Patch> {
  return { ...save, began: { ...save.began, ...overtaken } }
}

/** The same save without what both have changed: that stays as it is. */
export function leaveOvertaken<Patch extends object>(
  save: Begun<Patch>,
  overtaken: Overtaken,
): Begun<Patch> {
  const paths = Object.keys(overtaken).flatMap((path) => [path, ...fieldsWith(path)])
  const unchanged = paths.map((path) => [path, wantedOf(save, path)])
  const left = { ...save, began: { ...save.began, ...Object.fromEntries(unchanged) } }
  // Blocks code is another way to send a prompt's content.
  return 'code' in save && isContent(overtaken)
    ? { ...left, saveMode: undefined, code: undefined }
    : left
}

function isContent(overtaken: Overtaken): boolean {
  return Object.keys(overtaken).some((path) => fieldsWith(path).includes('staticText'))
}

/** All fields that mean something only together with this one; none where it stands alone. */
export function fieldsWith(field: string): readonly string[] {
  return TOGETHER.find((fields) => fields.includes(field)) ?? []
}

/** What a save wants of a thing that a refusal names, such as `skill.license`. */
export function wantedOf(save: object, path: string): unknown {
  const [field = '', blockId, word = ''] = path.split('.')
  const entries = codeEntries(save)
  if (field === 'blocks') {
    const block = entries.find((entry) => entry.kind === 'reference' && entry.id === blockId)
    return (block as Record<string, unknown> | undefined)?.[word]
  }
  const blockRefs = entries.map((entry) => ({ ...entry, blockId: 'id' in entry ? entry.id : null }))
  const fields: Record<string, unknown> = { ...('code' in save && { blockRefs }), ...save }
  return memberAt(field, fields[field], path.slice(field.length + 1))
}

/** The blocks that a save writes out as code. */
export function codeEntries(save: object): BlocksCodeEntry[] {
  if (!('code' in save)) return []
  const parsed = parseBlocksCode(String(save.code))
  return parsed.ok ? parsed.entries : []
}

function memberAt(place: string, value: unknown, rest: string): unknown {
  if (rest === '') return value
  const members = membersOf(place, value)
  // A name may hold dots itself.
  if (members?.has(rest)) return members.get(rest)?.value
  const [name = ''] = rest.split('.')
  if (name === rest) return undefined
  return memberAt(`${place}.${name}`, members?.get(name)?.value, rest.slice(name.length + 1))
}
