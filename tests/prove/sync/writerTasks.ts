/** What the people and the AI apps at one computer do with items that all of them change. */

import {
  deleteBlock,
  setBlockArchived,
  updateBlock,
} from '../../../src/main/library/blocks/blocks.ts'
import { getFolders } from '../../../src/main/library/folders.ts'
import {
  deletePrompt,
  setPromptArchived,
  updatePrompt,
} from '../../../src/main/library/prompts/prompts.ts'
import {
  getRecentlyDeleted,
  restoreDeletedItem,
} from '../../../src/main/library/recentlyDeleted.ts'
import { getDb } from '../../../src/main/storage/database.ts'
import { readText } from '../../../src/main/storage/encryption.ts'
import { runAsClient } from '../../../src/main/storage/requestContext.ts'
import { VERSIONS } from '../../../src/main/sync/changes/items/kinds.ts'
import { listIssues } from '../../../src/main/sync/store/issues.ts'
import { AppError } from '../../../src/shared/errors.ts'
import type { EntityType } from '../../../src/shared/items.ts'
import type { Began } from '../../../src/shared/schemas/began.ts'
import { setChance } from '../../support/ownWorld.ts'
import { Random } from '../../support/random.ts'
import { WORK, type Work } from './edits.ts'
import { Model } from './model.ts'
import { begin as beginAnew } from './tasks.ts'

export { read, write } from './tasks.ts'

export type Item = { kind: string; id: string }

/** What a save brought, and what its writer had read and replaced. */
export type Saved = { what: string; brought: Set<string>; replaced: Set<string> }

export async function begin(memberId: string, teams: readonly string[], seed: number) {
  held.clear()
  for (const writer of ['chat', 'AI app'] as const) models.set(writer, new Model())
  await beginAnew(memberId, teams, seed)
}

/** Each writer's own view of the items, however old. */
const held = new Map<string, Began>()

export function makeItems(count: number): Item[] {
  return Array.from({ length: count }, (_, index) => {
    const kind = KINDS[index % KINDS.length]!
    return { kind, id: WORK[kind]!.make(`w${index}x`).id }
  })
}

const KINDS = ['block', 'skill', 'prompt', 'block', 'variable', 'skill', 'prompt', 'folder', 'note']

/** Reads an item or changes it; null when nothing was saved. */
export async function takeTurn(
  writer: Writer,
  items: readonly Item[],
  seed: number,
): Promise<Saved | null> {
  setChance(seed)
  const random = new Random(seed)
  const { kind, id } = random.pick(items)
  if (random.chance(0.1)) return tidyUp(kind === 'block' ? 'block' : 'prompt', id, random)
  const key = `${writer} ${id}`
  const item = held.get(key)
  const work = WORK[kind]!
  const model = models.get(writer)
  if (!item || random.chance(0.3)) {
    const found = model ? await model.read(kind, id) : [work.read(id)]
    for (const each of found as (Began | null)[]) if (each) held.set(`${writer} ${each.id}`, each)
    return null
  }
  const patch = work.edit(item, wordOf(seed), random)
  const began = model
    ? (await runAsClient('mcp', () => model.change(kind, id, patch))) && item
    : saveOrGiveUp(work, id, patch, item, random)
  held.delete(key)
  if (!began) return null
  // The answer to a change tells a model how the item is now.
  if (!model && random.chance(0.5) && !('code' in patch)) held.set(key, { ...item, ...patch })
  const brought = wordsIn(patch)
  const replaced = wordsIn(
    Object.entries(began).filter(([part]) => part in patch || /[.]|^blocks$/.test(part)),
  )
  return {
    what: `${writer}: ${kind} ${id}: ${JSON.stringify(patch)}`,
    brought: brought.difference(wordsIn(item)),
    replaced: replaced.difference(brought),
  }
}

/** A person's forms say themselves what they began from; for models, the tools do. */
const models = new Map<Writer, Model>()

/** What nobody has written in: it takes no words away. */
function tidyUp(entityType: EntityType, id: string, random: Random): null {
  const [update, setArchived, remove] =
    entityType === 'block'
      ? [updateBlock, setBlockArchived, deleteBlock]
      : [updatePrompt, setPromptArchived, deletePrompt]
  const folders = getFolders().map((folder) => folder.id)
  random.pick([
    () => update(id, { folderId: random.pick([null, ...folders]) }),
    () => setArchived(id, random.chance(0.5)),
    () => remove(id),
    () => restoreDeletedItem(entityType, id),
    () => restoreDeletedItem(entityType, id),
  ])()
  return null
}

/** All that was deleted comes back. */
export function restoreAll() {
  for (const { entityType, id } of getRecentlyDeleted()) restoreDeletedItem(entityType, id)
}

export type Writer = 'person' | 'chat' | 'AI app'

/** Gives what the save began from. Where others have changed the same, one insists, another doesn't. */
function saveOrGiveUp(
  { save }: Work,
  id: string,
  patch: object,
  began: Began,
  random: Random,
): Began | null {
  try {
    return save(id, patch, began) ? began : null // null: it is deleted
  } catch (error) {
    if (!(error instanceof AppError)) throw error
    if (error.code !== 'CHANGED_MEANWHILE' || random.chance(0.5)) return null
    const mine = { ...began, ...(error.details?.stored as object) }
    save(id, patch, mine)
    return mine
  }
}

/** Texts that nobody else writes. */
const wordOf = (seed: number) => `w${seed}x`

function wordsIn(value: unknown): Set<string> {
  return new Set(JSON.stringify(value).match(/w\d+x/g))
}

/** The words that stand in the items now, and those of their histories and of notices. */
export function wordsHere(items: readonly Item[]): { present: Set<string>; history: Set<string> } {
  const rows = Object.values(VERSIONS).flatMap(({ table }) =>
    getDb().prepare(`SELECT * FROM ${table}`).all(),
  )
  const texts = rows.flatMap(Object.values).map((value) => String(readText(String(value))))
  return {
    present: wordsIn(items.map(({ kind, id }) => WORK[kind]!.read(id))),
    history: wordsIn([...texts, ...listIssues('local')]),
  }
}
