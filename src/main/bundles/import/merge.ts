import { randomUUID } from 'node:crypto'
import type { DatabaseSync } from 'node:sqlite'
import { PERSONAL_LIBRARY_ID } from '../../../shared/items.ts'
import type { ImportSummary } from '../../../shared/schemas/bundles.ts'
import { readingKey } from '../../../shared/text/readingKey.ts'
import { getDb, isSmallLibrary } from '../../storage/database.ts'
import { updateSettings } from '../../storage/settings.ts'
import { finish, type Steps, withTransaction } from '../../storage/transactions.ts'
import { assertCanWrite } from '../../storage/writeRules.ts'
import { rememberCopies } from '../../sync/changes/twice/importedCopies.ts'
import { BUNDLE_LISTS, type Bundle } from '../bundle.ts'
import { ImportedIds } from '../kinds/importedIds.ts'
import { insertBundle, requireImportTarget, sealTexts } from './insertBundle.ts'
import { bundleIds } from './replace.ts'
import { writeBundle } from './writeBundle.ts'

/** From ids in the bundle to items that the library has already, which take their place. */
type Reuse = { folders?: Record<string, string>; blocks?: Record<string, string> }

export type MergeResult = {
  summary: ImportSummary
  /** From the bundle's ids to the stored ones; of variables only those that were created. */
  idMap: Record<'folders' | 'blocks' | 'prompts' | 'variables', Record<string, string>>
  /** The same by table, of all that can be known again later. */
  made: Parameters<typeof rememberCopies>[1]
}

/**
 * Adds all that a bundle holds beside what the library has. `andThen` belongs to the same write, and may take long: it
 * is for copies of what nobody else has, which never give way to what they were made from.
 */
export async function importBundleMerge(
  bundle: Bundle,
  libraryId = PERSONAL_LIBRARY_ID,
  andThen?: (db: DatabaseSync, made: MergeResult['made']) => Steps<void>,
): Promise<ImportSummary> {
  requireImportTarget(getDb(), libraryId, bundle)
  await sealTexts(bundle)
  const write = function* (db: DatabaseSync) {
    const { summary, made } = yield* mergeInSteps(db, bundle, libraryId)
    if (andThen) yield* andThen(db, made)
    else if (libraryId === PERSONAL_LIBRARY_ID) yield* rememberCopies(db, made)
    return summary
  }
  return writeBundle(bundle, write, andThen !== undefined && !isSmallLibrary())
}

/** The same for a sealed bundle, inside whatever else has to happen with it. */
export function importBundleMergeMapped(
  bundle: Bundle,
  libraryId = PERSONAL_LIBRARY_ID,
  reuse: Reuse = {},
): MergeResult {
  const db = getDb()
  return withTransaction(db, () => finish(mergeInSteps(db, bundle, libraryId, reuse)))
}

const IDS_AT_ONCE = 1000

function* mergeInSteps(
  db: DatabaseSync,
  bundle: Bundle,
  libraryId: string,
  reuse: Reuse = {},
): Steps<MergeResult> {
  const library = requireImportTarget(db, libraryId, bundle)
  assertCanWrite(db, libraryId)
  const ids = new ImportedIds()
  for (const list of BUNDLE_LISTS) {
    for (const [at, id] of bundleIds(bundle, list).entries()) {
      ids.set(list, id, randomUUID())
      if (at % IDS_AT_ONCE === 0) yield
    }
  }
  for (const { id } of bundle.aiRuns) ids.set('aiRuns', id, randomUUID())
  for (const kind of ['folders', 'blocks'] as const) {
    for (const [id, existing] of Object.entries(reuse[kind] ?? {})) ids.set(kind, id, existing)
  }
  const names = db.prepare('SELECT name FROM variables WHERE workspace_id = ?').all(libraryId)
  const summary = yield* insertBundle({
    db,
    library,
    bundle,
    ids,
    mode: 'merge',
    variableNames: names.map(({ name }) => readingKey(String(name))),
  })
  if (library.kind === 'personal') updateSettings({ featureSetupComplete: true })

  const stored = db.prepare('SELECT 1 FROM variables WHERE id = ?')
  const variables = Object.entries(ids.all('variables')).filter(([, id]) => stored.get(id))
  const idMap = {
    folders: ids.all('folders'),
    blocks: ids.all('blocks'),
    prompts: ids.all('prompts'),
    variables: Object.fromEntries(variables),
  }
  const remarks = { notes: ids.all('notes'), expected_outputs: ids.all('expectedOutputs') }
  return { summary, idMap, made: { ...idMap, ...remarks } }
}
