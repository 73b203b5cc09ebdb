import { compareCodeUnits } from '../../shared/compareCodeUnits.ts'
import type { ListedBlock, ListedPrompt } from '../../shared/items.ts'
import { matchesSearch, searchedNames } from '../../shared/text/search.ts'
import { type ArtifactEntry, toEntries } from '../library/entries/entries.ts'
import { kindLabel } from '../library/entries/entryLabels.ts'

/** What was archived last comes first. */
export function archivedEntries(
  blocks: readonly ListedBlock[],
  prompts: readonly ListedPrompt[],
): ArtifactEntry[] {
  const archivedAt = ({ data }: ArtifactEntry) => data.archivedAt ?? ''
  return toEntries(blocks, prompts).sort((a, b) => compareCodeUnits(archivedAt(b), archivedAt(a)))
}

/** Archived items are found by their name, type or category, and kind. */
export function matchesArchiveSearch(entry: ArtifactEntry, query: string): boolean {
  return [searchedNames(entry.data), entry.type, kindLabel(entry)].some((text) =>
    matchesSearch(query, text),
  )
}
