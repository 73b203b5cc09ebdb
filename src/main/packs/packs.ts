// Ready-made blocks, prompts and variables that are copied into the personal library. What came
// from which item is remembered, so a pack can be added again and brings only what is missing.

import { AppError } from '../../shared/errors.ts'
import { PERSONAL_LIBRARY_ID } from '../../shared/items.ts'
import { BLOCK_PACKS, NOT_A_PACK, type PackRecord, readPackMeta } from '../../shared/packs.ts'
import type { AddedPack, ListedPack, PackCounts } from '../../shared/schemas/packs.ts'
import { BUNDLE_LISTS, type Bundle, BundleImportError, type Entry } from '../bundles/bundle.ts'
import { sealTexts } from '../bundles/import/insertBundle.ts'
import { importBundleMergeMapped, type MergeResult } from '../bundles/import/merge.ts'
import { dropBundleFiles, takeBundle } from '../bundles/read/readBundle.ts'
import { setArchived } from '../library/itemState.ts'
import { updatePrompt } from '../library/prompts/prompts.ts'
import { getDb } from '../storage/database.ts'
import { getSettings, updateSettings } from '../storage/settings.ts'
import { withTransaction } from '../storage/transactions.ts'
import { loadBuiltIn, type Pack } from './packFiles.ts'
import {
  type LibraryView,
  type PackPlan,
  type PlannedItem,
  planPack,
  readLibrary,
} from './planPack.ts'

class NotAPackError extends AppError {
  constructor() {
    super(400, NOT_A_PACK)
  }
}

export function listPacks(): ListedPack[] {
  const { packItems } = getSettings()
  const library = readLibrary()
  return BLOCK_PACKS.map(({ id, name, description }) => {
    const { meta, bundle } = loadBuiltIn(id)
    const plan = planPack(bundle, library, packItems[id])
    const items = [...plan.blocks, ...plan.prompts]
    const live = items.filter(({ state }) => state === 'live').length
    const isWhole = live === items.length && plan.missingVariables.length === 0
    const added = packItems[id]?.version
    return {
      id,
      name,
      description,
      version: meta.version,
      blocks: plan.blocks.length,
      prompts: plan.prompts.length,
      variables: plan.variableTotal,
      addedVersion: added === undefined ? null : Math.max(1, added),
      state: live === 0 ? 'none' : isWhole ? 'all' : 'some',
      toCreate: countOf(plan, 'gone'),
      toRestore: countOf(plan, 'archived'),
    }
  })
}

export function addPack(id: string): Promise<AddedPack> {
  return addLoaded(loadBuiltIn(id))
}

/** Adds a pack that the person chose as a file; `document` is its parsed text. */
export async function addPackFromFile(document: unknown): Promise<AddedPack> {
  const meta = readPackMeta(document)
  if (!meta) throw new NotAPackError()
  let bundle: Bundle
  try {
    bundle = takeBundle(document)
  } catch (error) {
    throw error instanceof BundleImportError ? new NotAPackError() : error
  }
  try {
    return await addLoaded({ meta, bundle })
  } finally {
    dropBundleFiles(bundle)
  }
}

/** All of a pack, or nothing: the plan is made and carried out in one transaction. */
async function addLoaded({ meta, bundle }: Pack): Promise<AddedPack> {
  await sealTexts(bundle)
  return withTransaction(getDb(), () => {
    const library = readLibrary()
    const { packItems } = getSettings()
    const plan = planPack(bundle, library, packItems[meta.id])
    const record = importMissing(bundle, plan, library)
    for (const { libraryId } of inState(plan.blocks, 'archived')) {
      setArchived('block', String(libraryId), false, PERSONAL_LIBRARY_ID)
    }
    for (const { libraryId } of inState(plan.prompts, 'archived')) {
      setArchived('prompt', String(libraryId), false, PERSONAL_LIBRARY_ID)
    }
    updateSettings({
      packItems: { ...packItems, [meta.id]: { ...record, version: meta.version } },
      packsOfferDismissed: true,
    })
    const { id, name, version } = meta
    return {
      id,
      name,
      version,
      added: countOf(plan, 'gone'),
      restored: countOf(plan, 'archived'),
      present: countOf(plan, 'live'),
    }
  })
}

/** Gives the record of the pack's items with those that were made now. */
function importMissing(bundle: Bundle, plan: PackPlan, library: LibraryView): PackRecord {
  const { record } = plan
  const goneBlocks = inState(plan.blocks, 'gone')
  const gonePrompts = inState(plan.prompts, 'gone')
  if (goneBlocks.length + gonePrompts.length + plan.missingVariables.length === 0) return record

  const folderIds = new Set(library.folders.map(({ id }) => id))
  const folders = Object.fromEntries(
    Object.entries(record.folders).filter(([, id]) => folderIds.has(id)),
  )
  const present = plan.blocks.filter(({ libraryId }) => libraryId !== null)
  const blocks = Object.fromEntries(present.map((item) => [item.packId, String(item.libraryId)]))
  const { idMap } = importBundleMergeMapped(missingOf(bundle, plan, folders), PERSONAL_LIBRARY_ID, {
    folders,
    blocks,
  })
  repointPrompts(plan, library, idMap)
  return {
    version: record.version,
    folders: { ...record.folders, ...idMap.folders },
    blocks: { ...record.blocks, ...pick(idMap.blocks, goneBlocks) },
    prompts: { ...record.prompts, ...pick(idMap.prompts, gonePrompts) },
    variables: { ...record.variables, ...idMap.variables },
  }
}

/** The pack without all that the library has. */
function missingOf(bundle: Bundle, plan: PackPlan, folders: Record<string, string>): Bundle {
  const prompts = new Set(inState(plan.prompts, 'gone').map(({ packId }) => packId))
  const blocks = new Set(inState(plan.blocks, 'gone').map(({ packId }) => packId))
  for (const { id, scopedToPromptId } of bundle.blocks) {
    if (prompts.has(String(scopedToPromptId))) blocks.add(String(id))
  }
  const within = (ids: ReadonlySet<string>, key: string) => (entry: Entry) =>
    ids.has(String(entry[key]))
  const items = new Set([...blocks, ...prompts])
  const missing: Bundle = {
    ...bundle,
    folders: bundle.folders.filter(({ id }) => !Object.hasOwn(folders, String(id))),
    blocks: bundle.blocks.filter(within(blocks, 'id')),
    blockVersions: bundle.blockVersions.filter(within(blocks, 'blockId')),
    prompts: bundle.prompts.filter(within(prompts, 'id')),
    promptVersions: bundle.promptVersions.filter(within(prompts, 'promptId')),
    skillFiles: bundle.skillFiles.filter(within(prompts, 'promptId')),
    promptFileVersions: bundle.promptFileVersions.filter(within(prompts, 'promptId')),
    variables: plan.missingVariables,
    notes: bundle.notes.filter(within(items, 'entityId')),
    expectedOutputs: bundle.expectedOutputs.filter(within(items, 'entityId')),
    aiRuns: [],
  }
  // Whenever the pack was made, what is added now is new in this library; its prompts are the newest.
  const now = Date.now()
  for (const [index, list] of BUNDLE_LISTS.toReversed().entries()) {
    // Never in the future: what is edited at the very time at which it was made counts as unchanged.
    const time = new Date(now - index).toISOString()
    missing[list] = missing[list].map((entry) => ({ ...entry, createdAt: time, updatedAt: time }))
  }
  return missing
}

/** The pack's prompts name the new copies in the place of blocks that were deleted. */
function repointPrompts(plan: PackPlan, library: LibraryView, idMap: MergeResult['idMap']) {
  const renewed = new Map<string, string>()
  for (const { packId } of inState(plan.blocks, 'gone')) {
    const old = plan.record.blocks[packId]
    const fresh = idMap.blocks[packId]
    if (old && fresh) renewed.set(old, fresh)
  }
  for (const { libraryId } of plan.prompts) {
    const refs = library.prompts.get(libraryId ?? '')?.blockRefs ?? []
    if (!libraryId || !refs.some(({ blockId }) => renewed.has(blockId))) continue
    const blockRefs = refs.map((ref) => ({
      ...ref,
      blockId: renewed.get(ref.blockId) ?? ref.blockId,
    }))
    updatePrompt(libraryId, { blockRefs })
  }
}

function inState(items: readonly PlannedItem[], state: PlannedItem['state']): PlannedItem[] {
  return items.filter((item) => item.state === state)
}

function countOf(plan: PackPlan, state: PlannedItem['state']): PackCounts {
  const missing = plan.missingVariables.length
  const variables = { gone: missing, archived: 0, live: plan.variableTotal - missing }
  return {
    blocks: inState(plan.blocks, state).length,
    prompts: inState(plan.prompts, state).length,
    variables: variables[state],
  }
}

function pick(ids: Record<string, string>, items: readonly PlannedItem[]): Record<string, string> {
  return Object.fromEntries(items.map(({ packId }) => [packId, ids[packId] ?? '']))
}
