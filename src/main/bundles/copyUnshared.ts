/**
 * Copies what nobody else has of a library, since somebody may no longer share it or the library leaves their
 * computer, into their own one: with all that belongs to it, and whatever it needs from where it was.
 */

import type { ImportSummary } from '../../shared/schemas/bundles.ts'
import { capitalsKey, extractVariableNames } from '../../shared/text/variables.ts'
import { skillVariableNames } from '../../shared/text/variableUsage.ts'
import { readAttachment } from '../library/attachments.ts'
import { UNREADABLE } from '../storage/encryption.ts'
import type { MemberListRecord } from '../sync/format/records.ts'
import { noteCopied, unsharedItems } from '../sync/pages/lostRights/unshared.ts'
import { BUNDLE_FORMAT, type BundleList, type Entry } from './bundle.ts'
import { importBundleMerge } from './import/merge.ts'
import type { BundleKind, CarriedFile } from './kinds/kind.ts'
import { BUNDLE_KINDS } from './kinds/kinds.ts'
import { isSkill } from './kinds/prompts.ts'
import { dropBundleFiles, takeBundle } from './read/readBundle.ts'
import { listRows } from './write/listRows.ts'
import { withExportSnapshot } from './write/writeWorkspaceBundle.ts'

type Source = Parameters<Parameters<typeof withExportSnapshot>[0]>[0]
type Lists = Record<BundleList, Entry[]>

const copying = new Map<string, Promise<ImportSummary>>()

/** Whoever asks again meanwhile gets the same copies, not others beside them. */
export function copyUnshared(
  libraryId: string,
  chain?: readonly MemberListRecord[],
): Promise<ImportSummary> {
  const copies =
    copying.get(libraryId) ?? copyAll(libraryId, chain).finally(() => copying.delete(libraryId))
  copying.set(libraryId, copies)
  return copies
}

async function copyAll(
  libraryId: string,
  chain?: readonly MemberListRecord[],
): Promise<ImportSummary> {
  const wanted = new Set(unsharedItems(libraryId, chain).map(({ id }) => id))
  const bundle = takeBundle(
    await withExportSnapshot((source) => collect(libraryId, wanted, source)),
    'backup',
  )
  try {
    const summary = await importBundleMerge(bundle)
    noteCopied(libraryId, chain)
    return summary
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
    ...lists,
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
    const { blockRefs, promptIds, folderId, parentId, content, staticText, value } = entry
    const texts = [content, staticText, value].filter((text) => typeof text === 'string')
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

function attachmentOf({ ref, name, filename, mimeType }: CarriedFile) {
  const bytes = readAttachment(name)
  if (bytes === null || bytes === UNREADABLE) return []
  return [{ ref, filename, mimeType, dataBase64: Buffer.from(bytes).toString('base64') }]
}
