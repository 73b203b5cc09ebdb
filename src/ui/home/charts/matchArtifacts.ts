import type { SkillFields } from '../../../shared/items.ts'
import { joinFields, normalizeQuery, searchedNames } from '../../../shared/text/search.ts'

/** Something that a chart or graph can be narrowed down to. */
export interface SearchItem {
  key: string
  name: string
  skill?: SkillFields | null
  typeLabel: string
  /** Of what lies in one: two libraries may have the same names. */
  libraryId?: string | undefined
}

const MATCH_LIMIT = 8

/** Names that begin with the text, then those that have it elsewhere. */
export function matchArtifacts(items: readonly SearchItem[], text: string): SearchItem[] {
  const query = normalizeQuery(text)
  if (query === '') return []
  const beginning: SearchItem[] = []
  const elsewhere: SearchItem[] = []
  for (const item of items) {
    const at = joinFields([searchedNames(item)]).indexOf(query)
    if (at === 0) beginning.push(item)
    else if (at > 0) elsewhere.push(item)
  }
  return [...beginning, ...elsewhere].slice(0, MATCH_LIMIT)
}
