/**
 * Copies what nobody else has of a library, since somebody may no longer share it or the library leaves their
 * computer, into their own one: with all that belongs to it, and whatever it needs from where it was.
 */

import type { DatabaseSync } from 'node:sqlite'
import { PERSONAL_LIBRARY_ID } from '../../shared/items.ts'
import type { ImportSummary } from '../../shared/schemas/bundles.ts'
import { capitalsKey, extractVariableNames } from '../../shared/text/variables.ts'
import { skillVariableNames } from '../../shared/text/variableUsage.ts'
import { readAttachment } from '../library/attachments.ts'
import { nameNext, REMARKS } from '../library/idColumns.ts'
import { type Leave, removeLibraryFromThisPc } from '../library/removeLibrary.ts'
import { getVariables } from '../library/variables/variables.ts'
import { getDb } from '../storage/database.ts'
import { UNREADABLE } from '../storage/encryption.ts'
import { getLibrary } from '../storage/libraries.ts'
import type { Steps } from '../storage/transactions.ts'
import type { MemberListRecord } from '../sync/format/records.ts'
import { noteCopied, type UnsharedItem, unsharedItems } from '../sync/pages/lostRights/unshared.ts'
import { BUNDLE_FORMAT, type BundleList, type Entry } from './bundle.ts'
import { importBundleMerge } from './import/merge.ts'
import type { BundleKind, CarriedFile } from './kinds/kind.ts'
import { BUNDLE_KINDS } from './kinds/kinds.ts'
import { isSkill } from './kinds/prompts.ts'
import { namesAtHome } from './namesAtHome.ts'
import { dropBundleFiles, takeBundle } from './read/readBundle.ts'
import { listRows } from './write/listRows.ts'
import { withExportSnapshot } from './write/writeWorkspaceBundle.ts'

type Source = Parameters<Parameters<typeof withExportSnapshot>[0]>[0]
type Lists = Record<BundleList, Entry[]>

const copying = new Map<string, Promise<ImportSummary>>()
/** Ends with the last copies. Those of two libraries at once wouldn't know of each other's names. */
let queue: Promise<unknown> = Promise.resolve()

/** Whoever asks again meanwhile gets the same copies, not others beside them. */
export function copyUnshared(libraryId: string): Promise<ImportSummary> {
  return (
    copying.get(libraryId) ??
    copyInTurn(libraryId, unsharedItems(libraryId), () => noteCopied(libraryId))
  )
}

/** From a library that was deleted for everyone, and leaves in the same write. */
export function copyDeleted(
  libraryId: string,
  chain: readonly MemberListRecord[],
  leave: Leave,
): Promise<boolean> {
  const find = () => itemsThatStay(libraryId, chain)
  return copyAndLeave(libraryId, find, function* (db) {
    noteCopied(libraryId, chain)
    yield* leave(db)
  })
}

/** Everybody else keeps it. What they don't have yet of this computer's goes into the personal library. */
export function takeOffThisPc(libraryId: string): Promise<void> {
  const find = () => (libraryId === PERSONAL_LIBRARY_ID ? [] : itemsThatStay(libraryId))
  return removeLibraryFromThisPc(libraryId, (leave) => copyAndLeave(libraryId, find, leave))
}

/** Both or neither: the next try would copy all of it again. False, and neither, if there is nothing to copy. */
async function copyAndLeave(libraryId: string, find: () => UnsharedItem[], leave: Leave) {
  while (copying.has(libraryId)) await copying.get(libraryId)!.catch(() => {})
  const items = find()
  if (items.length > 0) await copyInTurn(libraryId, items, leave)
  return items.length > 0
}

/** What goes home before a library leaves this computer: also what the person's remarks at home are about. */
export function itemsThatStay(
  libraryId: string,
  chain?: readonly MemberListRecord[],
): UnsharedItem[] {
  const items = [...unsharedItems(libraryId, chain), ...itemsRemarkedAtHome(libraryId)]
  return [...new Map(items.map((item) => [item.id, item])).values()]
}

/**
 * Comments and expected outputs may have stayed there when their item moved to a team. Nothing could bring them
 * together again. Where the library is on this computer alone, it is deleted.
 */
function itemsRemarkedAtHome(libraryId: string): UnsharedItem[] {
  return getDb()
    .prepare(`
      WITH remarked AS (
        SELECT entity_id AS id FROM notes WHERE workspace_id = :home
        UNION SELECT entity_id FROM expected_outputs WHERE workspace_id = :home),
      whole AS (
        SELECT coalesce(scoped_to_prompt_id, remarked.id) AS id
        FROM remarked LEFT JOIN blocks ON blocks.id = remarked.id)
      SELECT items.id, items.name FROM (
        SELECT id, name, workspace_id, deleted_at FROM prompts
        UNION ALL SELECT id, name, workspace_id, deleted_at FROM blocks) AS items
      JOIN libraries ON libraries.id = workspace_id
      WHERE libraries.id = :library AND location IS NOT NULL AND deleted_at IS NULL
        AND items.id IN (SELECT id FROM whole)
      ORDER BY items.name`)
    .all({ home: PERSONAL_LIBRARY_ID, library: libraryId }) as UnsharedItem[]
}

function copyInTurn(...args: Parameters<typeof copyItems>): Promise<ImportSummary> {
  const [libraryId] = args
  const copies = queue.then(() => copyItems(...args)).finally(() => copying.delete(libraryId))
  copying.set(libraryId, copies)
  queue = copies.catch(() => {})
  return copies
}

/** `andThen` belongs to the same write. */
async function copyItems(
  libraryId: string,
  items: readonly UnsharedItem[],
  andThen: (db: DatabaseSync) => Steps<void> | void,
): Promise<ImportSummary> {
  const wanted = new Set(items.map(({ id }) => id))
  const bundle = takeBundle(
    await withExportSnapshot((source) => collect(libraryId, wanted, source)),
    'backup',
  )
  try {
    return await importBundleMerge(
      bundle,
      PERSONAL_LIBRARY_ID,
      function* (db, { blocks, prompts }) {
        const copies = new Map([...Object.entries(blocks), ...Object.entries(prompts)])
        yield* nameNext(db, REMARKS, [PERSONAL_LIBRARY_ID], copies)
        yield* andThen(db) ?? []
      },
    )
  } finally {
    dropBundleFiles(bundle)
  }
}

async function collect(libraryId: string, wanted: Set<string>, source: Source) {
  const lists = {} as Lists
  const files: CarriedFile[] = []
  // What stands by itself first: it tells what else is needed.
  for (const isOwned of [false, true]) {
    for (const kind of BUNDLE_KINDS) {
      if (OWNERS.has(kind.list) !== isOwned) continue
      lists[kind.list] = await readEntries(libraryId, kind, wanted, files, source)
    }
    if (!isOwned) addNeeds(lists, wanted)
  }
  for (const { list } of BUNDLE_KINDS) {
    if (!OWNERS.has(list)) lists[list] = lists[list].filter(({ id }) => wanted.has(String(id)))
  }
  return {
    brindlewickBundle: BUNDLE_FORMAT,
    ...withNamesAtHome(lists, libraryId),
    attachments: files.flatMap(attachmentOf),
    settings: {},
    config: {},
    aiRuns: [],
  }
}

/** Lists whose entries belong to a block or a prompt and need nothing else, with the column that names it. */
const OWNERS = new Map<BundleList, string>([
  ['blockVersions', 'block_id'],
  ['promptVersions', 'prompt_id'],
  ['promptFileVersions', 'prompt_id'],
  ['notes', 'entity_id'],
  ['expectedOutputs', 'entity_id'],
])

async function readEntries(
  libraryId: string,
  kind: BundleKind,
  wanted: ReadonlySet<string>,
  files: CarriedFile[],
  { db, pace }: Source,
): Promise<Entry[]> {
  const owner = OWNERS.get(kind.list)
  const entries: Entry[] = []
  for await (const row of listRows(db, kind, libraryId, pace)) {
    if (owner && !wanted.has(String(row[owner]))) continue
    let isDamaged = false
    const entry = kind.entry(row, {
      damaged: () => {
        isDamaged = true
      },
      gone() {},
      textsElsewhere: () => [],
      carry: (file) => void files.push(file),
    })
    // A damaged text isn't handed on as if it were empty.
    if (!isDamaged) entries.push(entry)
    await pace.step()
  }
  return entries
}

/**
 * The blocks and steps of prompts, the files of Skills with the documents that they link to, the variables in
 * texts, and the folders around them all.
 */
function addNeeds(lists: Lists, wanted: Set<string>) {
  const { blocks, prompts, skillFiles, variables, folders } = lists
  const byId = new Map([...blocks, ...prompts, ...variables, ...folders].map((it) => [it.id, it]))
  const variablesOf = Map.groupBy(variables, ({ name }) => capitalsKey(String(name)))
  const owned = Map.groupBy(blocks, ({ scopedToPromptId }) => scopedToPromptId)
  const files = Map.groupBy(skillFiles, ({ promptId }) => promptId)
  // A Set's loop also visits what is added to it meanwhile.
  for (const id of wanted) {
    const entry = byId.get(id)
    if (!entry) continue
    const { blockRefs, promptIds, folderId, parentId, name, content, staticText, value } = entry
    const texts = [name, content, staticText, value].filter((text) => typeof text === 'string')
    const names = [
      ...texts.flatMap(extractVariableNames),
      ...(isSkill(entry.skill) ? skillVariableNames(String(entry.description), entry.skill) : []),
    ]
    const needed = [
      ...((blockRefs ?? []) as { blockId: string }[]).map(({ blockId }) => blockId),
      ...((promptIds ?? []) as string[]),
      ...(owned.get(id) ?? []).map((block) => block.id),
      ...(files.get(id) ?? []).flatMap((file) => [file.id, file.linkedPromptId]),
      ...names.flatMap((name) => variablesOf.get(capitalsKey(name)) ?? []).map(({ id }) => id),
      folderId,
      parentId,
    ]
    for (const other of needed) if (typeof other === 'string') wanted.add(other)
  }
}

/** Documents and the files of Skills are never filled in: there, a name in braces is only text. */
function withNamesAtHome(lists: Lists, libraryId: string): Lists {
  const ids = new Set(lists.variables.map(({ id }) => id))
  const theirs = getVariables(libraryId).filter(({ id }) => ids.has(id))
  const { coming, turn } = namesAtHome(theirs, getVariables(), getLibrary(libraryId)!.name)
  const documents = new Set(
    lists.prompts.filter(({ format }) => format === 'markdown').map(({ id }) => id),
  )
  const turnAll = (entries: Entry[], idOf: (entry: Entry) => unknown) =>
    entries.map((entry) => (documents.has(idOf(entry)) ? entry : turn(entry)))
  return {
    ...lists,
    blocks: lists.blocks.map(turn),
    blockVersions: lists.blockVersions.map(turn),
    prompts: turnAll(lists.prompts, ({ id }) => id),
    promptVersions: turnAll(lists.promptVersions, ({ promptId }) => promptId),
    variables: lists.variables.flatMap((entry) => {
      const name = coming.get(String(entry.id))
      if (name === undefined) return []
      return { ...entry, name, value: entry.runtime ? entry.value : turn(entry.value) }
    }),
  }
}

function attachmentOf({ ref, name, filename, mimeType }: CarriedFile) {
  const bytes = readAttachment(name)
  if (bytes === null || bytes === UNREADABLE) return []
  return [{ ref, filename, mimeType, dataBase64: Buffer.from(bytes).toString('base64') }]
}
