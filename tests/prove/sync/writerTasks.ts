/** What the people and the AI apps at one computer do with items that all of them change. */

import assert from 'node:assert/strict'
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
import { begin as beginAnew, read as readLines } from './tasks.ts'

export { write } from './tasks.ts'

/** What others have done on another computer. */
export function read(...sent: Parameters<typeof readLines>) {
  knowsLast.clear()
  return readLines(...sent)
}

export type Item = { kind: string; id: string }

/** What a save brought, and what its writer had read and replaced. */
export type Saved = { what: string; brought: Set<string>; replaced: Set<string> }

export async function begin(memberId: string, teams: readonly string[], seed: number) {
  held.clear()
  knowsLast.clear()
  for (const writer of MODELS) models.set(writer, new Model())
  await beginAnew(memberId, teams, seed)
}

/** Each writer's own view of the items, however old. */
const held = new Map<string, Began>()

/** Who has read an item, and nobody else has changed it since. */
const knowsLast = new Set<string>()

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
  mayDelete: boolean,
): Promise<Saved | null> {
  setChance(seed)
  const random = new Random(seed)
  const item = random.pick(items)
  if (random.chance(0.1)) {
    return tidyUp(item.kind === 'block' ? 'block' : 'prompt', item.id, random)
  }
  const model = models.get(writer)
  if (model && random.chance(0.1)) {
    model.startAgain()
    forgetWhoKnows((key) => key.startsWith(writer))
  }
  const key = `${writer} ${item.id}`
  const known = held.get(key)
  if (!known || random.chance(0.3)) {
    const found = model ? await model.read(item.kind, item.id) : [WORK[item.kind]!.read(item.id)]
    for (const key of hold(writer, found as Began[])) knowsLast.add(key)
    return null
  }
  const editSeed = random.below(2 ** 32)
  const isDeleted =
    mayDelete && model && ['variable', 'note'].includes(item.kind) && random.chance(0.05)
  const edit = (now: Began) =>
    isDeleted ? null : WORK[item.kind]!.edit(now, wordOf(seed), new Random(editSeed))
  const save = model
    ? await runAsClient('mcp', () => saveByModel(writer, item, edit))
    : saveOrGiveUp(WORK[item.kind]!, item.id, edit(known)!, known, random)
  held.delete(key)
  if (!save) return null
  const { began, patch, now } = save
  forgetWhoKnows((other) => other !== key && other.endsWith(item.id))
  if (now && random.chance(0.5)) hold(writer, [now])
  const brought = wordsIn(patch)
  const replaced = wordsIn(
    Object.entries(began).filter(([part]) => !patch || part in patch || /[.]|^blocks$/.test(part)),
  )
  return {
    what: `${writer}: ${item.kind} ${item.id}: ${JSON.stringify(patch)}`,
    brought: brought.difference(wordsIn(known)),
    replaced: replaced.difference(brought),
  }
}

function hold(writer: Writer, items: readonly (Began | null)[]): string[] {
  return items.flatMap((item) => {
    if (!item) return []
    const key = `${writer} ${item.id}`
    held.set(key, item)
    return [key]
  })
}

function forgetWhoKnows(isMeant: (key: string) => boolean) {
  for (const key of knowsLast) if (isMeant(key)) knowsLast.delete(key)
}

const MODELS = ['AI app', 'other AI app'] as const
export type Writer = 'person' | (typeof MODELS)[number]

/** A person's forms say themselves what they began from; for models, the tools do. */
const models = new Map<Writer, Model>()

/**
 * What was sent, null to delete the item, what its writer had read before, and how the item is known
 * after it, where that is.
 */
type Save = { patch: object | null; began: Began; now: Began | null }

/**
 * Who is refused reads what the refusal says, and sends its change to that. This goes through, and who knows
 * what all others have done isn't refused at all.
 */
async function saveByModel(
  writer: Writer,
  { kind, id }: Item,
  edit: (item: Began) => object | null,
): Promise<Save | null> {
  const [model, key] = [models.get(writer)!, `${writer} ${id}`]
  const save = async (): Promise<Save | string> => {
    const began = held.get(key)!
    const patch = edit(began)
    if (!patch) return (await model.delete(kind, id)) ?? { patch, began, now: null }
    const now = await model.change(kind, began, patch as Record<string, unknown>)
    return typeof now === 'string' ? now : { patch, began, now }
  }
  const first = await save()
  if (typeof first !== 'string') return first
  if (!MEANWHILE.test(first)) return null
  assert.ok(!knowsLast.has(key), `refused without need: ${first}`)
  hold(writer, await model.readAgain(kind, held.get(key)!, first))
  const second = await save()
  if (typeof second !== 'string') return second
  assert.ok(!MEANWHILE.test(second), `refused twice: ${first}\n${second}`)
  return null
}

const MEANWHILE = /changed this meanwhile/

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

/** Where others have changed the same, one insists, another doesn't. */
function saveOrGiveUp(
  { save }: Work,
  id: string,
  patch: object,
  began: Began,
  random: Random,
): Save | null {
  const now = 'code' in patch ? null : { ...began, ...patch }
  try {
    return save(id, patch, began) ? { patch, began, now } : null // null: it is deleted
  } catch (error) {
    if (!(error instanceof AppError)) throw error
    if (error.code !== 'CHANGED_MEANWHILE' || random.chance(0.5)) return null
    const mine = { ...began, ...(error.details?.stored as object) }
    save(id, patch, mine)
    return { patch, began: mine, now }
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
