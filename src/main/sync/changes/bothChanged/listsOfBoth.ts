/**
 * Two people may change one list at once: the tags of an item, or the cards of a built prompt. The newer change
 * counts, and what only the other one did to the list is done to that too. `storage/schema/earlierLists.ts` knows
 * what both have begun from.
 */

import type { DatabaseSync } from 'node:sqlite'
import { parseJson } from '../../../../shared/json/parseJson.ts'
import { settleSave } from '../../../../shared/saves/settleSave.ts'
import type { PartTime } from '../../../storage/remembered/partTimes.ts'
import { recall, remember } from '../../../storage/remembered/recall.ts'
import { commonLists, rememberLists, rememberOlder } from '../../../storage/schema/earlierLists.ts'
import { LIST_PARTS } from '../../../storage/schema/partTimes.ts'
import type { PartedKind } from '../items/partTimes.ts'

type Columns = Readonly<Record<string, unknown>>
type ListPart = { kind: PartedKind; id: string; part: string }

/** As saves call them. */
const FIELDS = { block_ids: 'blockRefs', prompt_ids: 'promptSteps', tags: 'tags' } as const

/**
 * The lists of a part with what this computer did to them while somebody else changed them too. Null where both
 * have changed the same card: then only the newer list counts. `madeAt` is when theirs were, and `from` when
 * those that they had read.
 */
export function listsOfBoth(
  db: DatabaseSync,
  libraryId: string,
  { kind, id, part }: ListPart,
  { ours, theirs }: { ours: Columns; theirs: Columns },
  { ts: madeAt, from }: PartTime,
): Columns | null {
  const lists = listsIn(kind, part)
  const known = lists && (recall(db, libraryId, lists.clock, [id])?.earlierLists ?? null)
  const began = known && commonLists(known, from)
  const isText = [ours, theirs].some(({ save_mode = 'dynamic' }) => save_mode !== 'dynamic')
  if (!lists || !began || isText) return null
  const joined: Record<string, string> = {}
  for (const column of lists.columns) {
    const field = FIELDS[column]
    const [before, mine, present] = [began, ours, theirs].map((all) => listOf(all[column]))
    if (!before || !mine || !present) continue
    const save = { [field]: mine, began: { [field]: before } }
    const { patch, overtaken } = settleSave<Record<string, unknown>>(save, { [field]: present })
    if (Object.keys(overtaken).length > 0) return null
    const list = JSON.stringify(patch[field] ?? present)
    if (list !== JSON.stringify(present)) joined[column] = list
  }
  if (Object.keys(joined).length === 0) return null
  const state = Object.fromEntries(lists.columns.map((column) => [column, theirs[column]]))
  const earlierLists = rememberLists(known, { ...state, madeAt })
  remember(db, libraryId, lists.clock, [id], { earlierLists })
  return joined
}

/** For a change that came too late to count: what its maker does next goes on from it. */
export function noteOlderLists(
  db: DatabaseSync,
  libraryId: string,
  { kind, id, part }: ListPart,
  { ts, from }: PartTime,
) {
  const lists = listsIn(kind, part)
  const known = lists && recall(db, libraryId, lists.clock, [id])?.earlierLists
  if (!known || from === null) return
  const earlierLists = rememberOlder(known, { madeAt: ts, from })
  remember(db, libraryId, lists.clock, [id], { earlierLists })
}

function listsIn(kind: PartedKind, part: string) {
  return LIST_PARTS[kind]?.find((lists) => lists.part === part) ?? null
}

function listOf(stored: unknown): unknown[] | null {
  const list = typeof stored === 'string' ? parseJson(stored) : null
  return Array.isArray(list) ? list : null
}
