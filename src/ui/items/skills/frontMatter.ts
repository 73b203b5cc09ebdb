/** A Skill's front matter as its card edits it, and the way to and from the stored fields. */
import type { SkillFields } from '../../../shared/items.ts'

export interface MetadataRow {
  /** Tells rows apart while they are edited; never saved. */
  id: string
  key: string
  value: string
}

/** Every text exactly as typed; empty where the Skill has none. */
export interface FrontMatterState {
  name: string
  license: string
  compatibility: string
  allowedTools: string
  /** In the order in which they are saved. */
  metadata: readonly MetadataRow[]
  /** Fields that the card can't edit, kept as an imported file had them. */
  extra: Readonly<Record<string, unknown>> | null
}

export const emptyFrontMatter: FrontMatterState = {
  name: '',
  license: '',
  compatibility: '',
  allowedTools: '',
  metadata: [],
  extra: null,
}

export function newMetadataRow(key = '', value = ''): MetadataRow {
  return { id: crypto.randomUUID(), key, value }
}

export function fieldsToState(fields: SkillFields | undefined): FrontMatterState {
  if (!fields) return emptyFrontMatter
  const { name, license = '', compatibility = '', allowedTools = '', metadata, extra } = fields
  return {
    name,
    license,
    compatibility,
    allowedTools,
    // The same fields make the same rows: one that is being written in keeps its place.
    metadata: Object.entries(metadata ?? {}).map(([key, value]) => ({
      id: `stored-${key}`,
      key,
      value,
    })),
    extra: holdsFields(extra) ? extra : null,
  }
}

export function stateToFields(state: FrontMatterState): SkillFields {
  const { name, license, compatibility, allowedTools, extra } = state
  // Of two rows with one name the later counts, in the place of the first.
  const metadata = new Map(state.metadata.map(({ key, value }) => [key.trim(), value]))
  metadata.delete('')
  return {
    name,
    ...(license && { license }),
    ...(compatibility && { compatibility }),
    ...(metadata.size > 0 && { metadata: Object.fromEntries(metadata) }),
    ...(allowedTools && { allowedTools }),
    ...(holdsFields(extra) && { extra }),
  }
}

/** The same text for fields that say the same. Metadata in another order says something else. */
function canonicalJson(fields: SkillFields | undefined): string {
  const { name = '', license = '', compatibility = '', allowedTools = '' } = fields ?? {}
  const metadata = Object.entries(fields?.metadata ?? {})
  const extra = holdsFields(fields?.extra) ? fields.extra : null
  return JSON.stringify([name, license, compatibility, allowedTools, metadata, extra])
}

/** A Skill without fields is the same as one with an empty name and nothing else. */
export function sameSkillFields(a: SkillFields | undefined, b: SkillFields | undefined): boolean {
  return canonicalJson(a) === canonicalJson(b)
}

/** The names that stand in more than one row. */
export function duplicateMetadataKeys(metadata: readonly MetadataRow[]): string[] {
  const keys = metadata.map(({ key }) => key.trim()).filter((key) => key !== '')
  return [...new Set(keys.filter((key, index) => keys.indexOf(key) < index))]
}

export function extraFieldsLine(count: number): string {
  return `${count} other ${count === 1 ? 'field' : 'fields'} kept from the saved file`
}

function holdsFields(
  extra: Readonly<Record<string, unknown>> | null | undefined,
): extra is Record<string, unknown> {
  return extra != null && Object.keys(extra).length > 0
}
