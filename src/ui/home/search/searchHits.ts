import { type Block, type Folder, PERSONAL_LIBRARY_ID, type Prompt } from '../../../shared/items.ts'
import type { SearchResult } from '../../../shared/schemas/search.ts'
import type { LibraryVariable } from '../../../shared/schemas/variables.ts'
import {
  type FeatureId,
  type FeatureSwitches,
  isFeatureOn,
} from '../../../shared/settings/features.ts'
import { counted } from '../../../shared/text/counted.ts'
import type { SearchTarget } from '../../foundation/state/useNavigation.tsx'
import { kindIdOf, PROMPT_KIND_BADGE_LABELS } from '../../library/entries/promptKinds.ts'

/** In the order in which they are shown. */
export const GROUPS = [
  { id: 'blocks', label: 'Blocks' },
  { id: 'prompts', label: 'Prompts' },
  { id: 'variables', label: 'Variables' },
  { id: 'tags', label: 'Tags' },
  { id: 'folders', label: 'Folders' },
  { id: 'archive', label: 'Archive' },
] as const

export type GroupId = (typeof GROUPS)[number]['id']

/** Where in an item the search text was found: by the back end, or in the interface's own lists. */
export type MatchField =
  SearchResult['matchedIn'][number] | 'type' | 'category' | 'kind' | 'folder' | 'details'

const MATCH_LABELS: Record<MatchField, string> = {
  name: 'name',
  description: 'description',
  content: 'content',
  tags: 'tags',
  note: 'comments',
  expected_output: 'expected output',
  value: 'value',
  file: 'file name',
  type: 'type',
  category: 'category',
  kind: 'kind',
  folder: 'folder',
  details: 'details',
}

/** What is found only there is hidden while the feature is off. */
const MATCH_FEATURE: Partial<Record<MatchField, FeatureId>> = {
  tags: 'tags',
  note: 'comments',
  expected_output: 'expectedOutput',
}

export type SearchHit = {
  /** Unique in one search. */
  key: string
  group: GroupId
} & (
  | { kind: 'block'; block: Block; matches: readonly MatchField[] }
  | { kind: 'prompt'; prompt: Prompt; matches: readonly MatchField[] }
  | { kind: 'variable'; variable: LibraryVariable; matches: readonly MatchField[] }
  /** With the number of live blocks and prompts that carry it. */
  | { kind: 'tag'; tag: string; blocks: number; prompts: number }
  | { kind: 'folder'; folder: Folder; location: string }
)

export function visibleMatches(
  matches: readonly MatchField[],
  features: FeatureSwitches,
): MatchField[] {
  return matches.filter((field) => {
    const feature = MATCH_FEATURE[field]
    return feature === undefined || isFeatureOn(features, feature)
  })
}

export function hitTitle(hit: SearchHit): string {
  switch (hit.kind) {
    case 'block':
      return hit.block.name
    case 'prompt':
      return hit.prompt.name
    case 'variable':
      return hit.variable.name
    case 'tag':
      return hit.tag
    case 'folder':
      return hit.folder.name
  }
}

/** Tags have none of their own. */
export function hitLibraryId(hit: SearchHit): string {
  switch (hit.kind) {
    case 'block':
      return hit.block.libraryId
    case 'prompt':
      return hit.prompt.libraryId
    case 'variable':
      return hit.variable.libraryId
    case 'folder':
      return hit.folder.libraryId
    default:
      return PERSONAL_LIBRARY_ID
  }
}

/** The line under the title. */
export function hitDetail(hit: SearchHit): string {
  if (hit.kind === 'folder') return hit.location
  if (hit.kind === 'tag') {
    return Object.entries({ block: hit.blocks, prompt: hit.prompts })
      .filter(([, count]) => count > 0)
      .map(([noun, count]) => counted(count, noun))
      .join(' · ')
  }
  if (hit.matches.length === 0) return ''
  return `Found in ${hit.matches.map((field) => MATCH_LABELS[field]).join(' · ')}`
}

/** The words of the chip at the right; null: no chip. */
export function hitBadge(hit: SearchHit): string | null {
  const isArchived = hit.group === 'archive'
  if (hit.kind === 'block') return isArchived ? 'Block' : hit.block.type
  if (hit.kind !== 'prompt') return null
  const kind = kindIdOf(hit.prompt)
  const isPlain = kind === 'static' || kind === 'dynamic'
  return isArchived && isPlain ? 'Prompt' : PROMPT_KIND_BADGE_LABELS[kind]
}

/** What choosing a hit opens. */
export function hitTarget(hit: SearchHit): SearchTarget {
  if (hit.group === 'archive') return { kind: 'archived', name: hitTitle(hit) }
  switch (hit.kind) {
    case 'block':
      return { kind: 'block', id: hit.block.id }
    case 'prompt':
      return { kind: 'prompt', id: hit.prompt.id }
    case 'variable':
      return { kind: 'variable', id: hit.variable.id }
    case 'tag':
      return { kind: 'tag', tag: hit.tag }
    case 'folder':
      return { kind: 'folder', id: hit.folder.id }
  }
}
