import type { SearchResult } from '../../../shared/schemas/search.ts'
import type { FeatureSwitches } from '../../../shared/settings/features.ts'
import type { Slices } from '../../foundation/longLists/slices.ts'
import {
  compareTitles,
  findFolders,
  findItems,
  findTags,
  findVariables,
  RESULT_LIMIT,
  type SearchLists,
} from './localHits.ts'
import { GROUPS, type GroupId, hitTitle, type SearchHit, visibleMatches } from './searchHits.ts'

export interface SearchGroup {
  id: GroupId
  label: string
  /** The best come first. */
  hits: SearchHit[]
  /** There are more than it lists. */
  isCut: boolean
}

/** Joins what the interface finds in its own lists with what only the back end could find. */
export function* buildSearchGroups(
  query: string,
  results: readonly SearchResult[],
  lists: SearchLists,
): Slices<SearchGroup[]> {
  const resultHits = results.flatMap((result) => resultToHit(result, lists.features) ?? [])
  // An item that is found both ways shows once, with all the places that the back end knows.
  const known = new Set(resultHits.map(({ key }) => key))
  const hits = [
    ...resultHits,
    ...(yield* findItems(query, lists, known)),
    ...findVariables(query, lists),
    ...findTags(query, lists),
    ...findFolders(query, lists),
  ]
  const byGroup = Map.groupBy(hits, (hit) => hit.group)
  return GROUPS.flatMap(({ id, label }) => {
    const found = byGroup.get(id)
    if (!found) return []
    const isCut = found.length > RESULT_LIMIT
    return { id, label, hits: rank(found).slice(0, RESULT_LIMIT), isCut }
  })
}

/** What was found by its name comes first, then all goes by title. */
function rank(hits: readonly SearchHit[]): SearchHit[] {
  const isNamed = (hit: SearchHit) => 'matches' in hit && hit.matches.includes('name')
  return hits.toSorted(
    (a, b) => Number(isNamed(b)) - Number(isNamed(a)) || compareTitles(hitTitle(a), hitTitle(b)),
  )
}

export function flattenGroups(groups: readonly SearchGroup[]): SearchHit[] {
  return groups.flatMap(({ hits }) => hits)
}

/** Null when it was found only by what belongs to a feature that is off. */
function resultToHit(result: SearchResult, features: FeatureSwitches): SearchHit | null {
  const matches = visibleMatches(result.matchedIn, features)
  if (matches.length === 0) return null
  const key = `${result.entityType}:${result.id}`
  switch (result.entityType) {
    case 'block':
      return {
        kind: 'block',
        key,
        group: result.archivedAt ? 'archive' : 'blocks',
        block: result,
        matches,
      }
    case 'prompt':
      return {
        kind: 'prompt',
        key,
        group: result.archivedAt ? 'archive' : 'prompts',
        prompt: result,
        matches,
      }
    case 'variable':
      return null // The window has them all.
  }
}
