import type { DatabaseSync } from 'node:sqlite'
import type { AiRunTarget } from '../../../shared/ai/runs.ts'
import type { Library } from '../../../shared/items.ts'
import type { ImportSummary } from '../../../shared/schemas/bundles.ts'
import { insertAiRun } from '../../library/aiRuns.ts'
import { noteDeletedElsewhere } from '../../library/blocks/missingBlocks.ts'
import { assertAttachmentFitsLibrary } from '../../library/expectedOutputs.ts'
import { encryptString } from '../../storage/encryption.ts'
import { LIBRARY_MESSAGES, LibraryRuleError, requireLibrary } from '../../storage/libraries.ts'
import type { Steps } from '../../storage/transactions.ts'
import type { Bundle } from '../bundle.ts'
import { Pacer } from '../json/Pacer.ts'
import { timeOf } from '../kinds/fields.ts'
import type { ImportedIds } from '../kinds/importedIds.ts'
import { BUNDLE_KINDS } from '../kinds/kinds.ts'

/** Refuses what can't be imported before anything changes. */
export function requireImportTarget(db: DatabaseSync, libraryId: string, bundle: Bundle): Library {
  const library = requireLibrary(db, libraryId)
  if (library.role !== 'owner') {
    throw new LibraryRuleError(403, LIBRARY_MESSAGES.ownerOnlyImport, 'OWNER_ONLY')
  }
  for (const { size } of bundle.attachments.values()) assertAttachmentFitsLibrary(library, size)
  return library
}

const sealed = new WeakSet<Bundle>()

/** Encrypts the long texts before the transaction, during which nobody else is answered. */
export async function sealTexts(bundle: Bundle) {
  if (sealed.has(bundle)) return
  sealed.add(bundle)
  const pace = new Pacer(true)
  for (const { list, texts } of BUNDLE_KINDS) {
    for (const entry of bundle[list]) {
      for (const key of texts) {
        const text = entry[key]
        if (typeof text === 'string') entry[key] = encryptString(text)
      }
      await pace.step()
    }
  }
}

type Target = {
  db: DatabaseSync
  library: Library
  bundle: Bundle
  ids: ImportedIds
  mode: ImportSummary['mode']
  /** The keys of the names of the library's variables. */
  variableNames?: readonly string[]
}

/** A row may bring a file, which takes some milliseconds to keep. */
const ROWS_AT_ONCE = 10

/** Stores a sealed bundle in the open transaction. */
export function* insertBundle({ mode, variableNames, ...target }: Target): Steps<ImportSummary> {
  const { library, bundle, ids } = target
  const summary = emptySummary(mode)
  // Blocks name the prompts that they belong to, which are stored after them.
  for (const { id } of bundle.prompts) ids.store('prompts', id)
  if (library.kind === 'personal') for (const { id } of bundle.aiRuns) ids.store('aiRuns', id)
  const into = { ...target, summary, variableNames: new Set(variableNames) }
  for (const kind of BUNDLE_KINDS) {
    // Folders are stored in an order of their own.
    const size = kind.list === 'folders' ? bundle.folders.length : ROWS_AT_ONCE
    for (let start = 0; start < bundle[kind.list].length; start += size) {
      const some = bundle[kind.list].slice(start, start + size)
      kind.insert({ ...into, bundle: { ...bundle, [kind.list]: some } })
      yield
    }
  }
  noteDeletedElsewhere(target.db, library.id, bundle.deletedBlocks)
  if (library.kind === 'personal') insertAiRuns(target)
  summary.aiRuns = library.kind === 'personal' ? bundle.aiRuns.length : 0
  return summary
}

function insertAiRuns({ db, bundle, ids }: Pick<Target, 'db' | 'bundle' | 'ids'>) {
  for (const run of bundle.aiRuns) {
    insertAiRun(db, {
      ...run,
      id: ids.of('aiRuns', run.id),
      createdAt: timeOf(run.createdAt),
      itemId: run.itemId ? runItemId(run.target, run.itemId, ids) : null,
    })
  }
}

function runItemId(target: AiRunTarget, itemId: string, ids: ImportedIds): string {
  switch (target) {
    case 'chat':
      return itemId
    case 'grade':
    case 'privacy':
      return ids.find('blocks', itemId) ?? ids.of('prompts', itemId)
    case 'block':
      return ids.of('blocks', itemId)
    default:
      return ids.of('prompts', itemId)
  }
}

function emptySummary(mode: ImportSummary['mode']): ImportSummary {
  return {
    mode,
    folders: 0,
    blocks: 0,
    blockVersions: 0,
    prompts: 0,
    promptVersions: 0,
    skillFiles: 0,
    variables: 0,
    notes: 0,
    expectedOutputs: 0,
    attachments: 0,
    attachmentsMissing: 0,
    variablesSkipped: 0,
    aiRuns: 0,
    blockRefsDropped: 0,
  }
}
