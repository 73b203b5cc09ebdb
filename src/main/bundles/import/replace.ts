import { randomUUID } from 'node:crypto'
import type { DatabaseSync } from 'node:sqlite'
import type { AiSettings } from '../../../shared/ai/providers.ts'
import { GRID_COLS, GRID_ROWS } from '../../../shared/home/widgets.ts'
import type { Library } from '../../../shared/items.ts'
import { PERSONAL_LIBRARY_ID } from '../../../shared/items.ts'
import { normalizePackItems, withNewIds } from '../../../shared/packs.ts'
import type { ImportSummary } from '../../../shared/schemas/bundles.ts'
import { type AppSettings, EXTERNAL_ACCESS_LEVELS } from '../../../shared/settings/defaults.ts'
import { isAppLockConfigured } from '../../appLock/password.ts'
import { deleteAllChats } from '../../chat/chats.ts'
import { clearAiRuns } from '../../library/aiRuns.ts'
import { deleteExpectedOutputsOfLibrary } from '../../library/expectedOutputs.ts'
import { markDeleted } from '../../library/itemState.ts'
import { keepTextsOf } from '../../library/prompts/keptTexts.ts'
import { normalizeAiSettings } from '../../storage/aiSettings.ts'
import { IN_JSON_IDS } from '../../storage/conditions.ts'
import { updateConfig } from '../../storage/config.ts'
import { getDb } from '../../storage/database.ts'
import {
  getSettings,
  pickAllowedSettings,
  readExternalAccess,
  settingsChangedInBackground,
  updateSettings,
} from '../../storage/settings.ts'
import { onCommit, type Steps } from '../../storage/transactions.ts'
import { assertCanWrite } from '../../storage/writeRules.ts'
import { idsFromElsewhere, noteSavedIds } from '../../sync/changes/twice/ownIds.ts'
import { deleteAllWebHistory } from '../../web/webHistory.ts'
import type { Bundle, BundleList, Entry } from '../bundle.ts'
import { ImportedIds } from '../kinds/importedIds.ts'
import { BUNDLE_KINDS } from '../kinds/kinds.ts'
import { insertBundle, requireImportTarget, sealTexts } from './insertBundle.ts'
import { writeBundle } from './writeBundle.ts'

/** Puts a bundle in the place of all that a library holds, or leaves the library as it is. */
export async function importBundleReplace(
  bundle: Bundle,
  libraryId = PERSONAL_LIBRARY_ID,
): Promise<ImportSummary> {
  requireImportTarget(getDb(), libraryId, bundle)
  await sealTexts(bundle)
  return writeBundle(bundle, (db) => replaceInSteps(db, bundle, libraryId))
}

/** The same for a sealed bundle, in the open transaction. */
export function* replaceInSteps(
  db: DatabaseSync,
  bundle: Bundle,
  libraryId: string,
): Steps<ImportSummary> {
  const library = requireImportTarget(db, libraryId, bundle)
  assertCanWrite(db, libraryId)
  // Other computers learn of a deletion only from an item that is still there, and a team can restore it.
  const areKept = library.location !== null || library.kind === 'team'
  const kept = {
    blocks: areKept ? missingFrom(db, 'blocks', library, bundle) : [],
    prompts: areKept ? missingFrom(db, 'prompts', library, bundle) : [],
  }
  if (!library.location && kept.blocks.length > 0) {
    // One's own prompts may use them.
    yield* keepTextsOf(db, library.id, new Set(kept.blocks))
  }
  // What is kept stays in its folder, if the file brings that back.
  db.exec('PRAGMA defer_foreign_keys = ON')
  yield* wipeWorkspace(db, library, kept)
  const ids = yield* newIdsForTaken(db, library, bundle)
  const summary = yield* insertBundle({ db, library, bundle, ids, mode: 'replace' })
  for (const list of ['blocks', 'prompts'] as const) {
    db.prepare(`
      UPDATE ${list} SET folder_id = NULL
      WHERE id ${IN_JSON_IDS} AND folder_id NOT IN (SELECT id FROM folders)`).run(
      JSON.stringify(kept[list]),
    )
  }
  const now = new Date().toISOString()
  markDeleted(db, 'blocks', kept.blocks, now)
  markDeleted(db, 'prompts', kept.prompts, now)
  if (library.kind === 'personal') takeOverSettings(bundle, ids)
  if (library.location === null) noteSavedIds(library.id)
  return summary
}

type Kept = Record<'blocks' | 'prompts', readonly string[]>

function missingFrom(
  db: DatabaseSync,
  list: 'blocks' | 'prompts',
  library: Library,
  bundle: Bundle,
): string[] {
  return db
    .prepare(`SELECT id FROM ${list} WHERE workspace_id = ? AND NOT id ${IN_JSON_IDS}`)
    .all(library.id, idsJson(getsOwnIds(library, bundle) ? [] : bundle[list]))
    .map((row) => String(row.id))
}

/** One's other computers may be in the team that a file is from, and have its items there. */
function getsOwnIds(library: Library, bundle: Bundle): boolean {
  return bundle.ofTeam && library.kind === 'personal'
}

const DELETED_AT_ONCE = 200

function* wipeWorkspace(db: DatabaseSync, library: Library, kept: Kept): Steps<void> {
  const run = (sql: string, ...values: string[]) => db.prepare(sql).run(library.id, ...values)
  const keptPrompts = JSON.stringify(kept.prompts)
  // What hangs on a kept item comes back with it, and so does what an item left here when it moved.
  const keptIds = [...kept.blocks, ...kept.prompts, ...movedFrom(db, library.id)]
  deleteExpectedOutputsOfLibrary(library.id, keptIds)
  if (library.kind === 'personal') clearAiRuns()
  run(
    `DELETE FROM notes WHERE workspace_id = ? AND NOT entity_id ${IN_JSON_IDS}`,
    JSON.stringify(keptIds),
  )
  run('DELETE FROM variables WHERE workspace_id = ?')
  for (const table of ['prompt_file_versions', 'prompt_files']) {
    run(`DELETE FROM ${table} WHERE workspace_id = ? AND NOT prompt_id ${IN_JSON_IDS}`, keptPrompts)
  }
  // Versions go with their item.
  for (const list of ['blocks', 'prompts'] as const) {
    const keptIds = new Set(kept[list])
    const gone = db
      .prepare(`SELECT id FROM ${list} WHERE workspace_id = ? ORDER BY rowid`)
      .all(library.id)
      .filter(({ id }) => !keptIds.has(String(id)))
    const remove = db.prepare(`DELETE FROM ${list} WHERE id ${IN_JSON_IDS}`)
    for (let start = 0; start < gone.length; start += DELETED_AT_ONCE) {
      remove.run(idsJson(gone.slice(start, start + DELETED_AT_ONCE)))
      yield
    }
  }
  run('DELETE FROM folders WHERE workspace_id = ?')
  // A folder that comes back doesn't hold what lay in it once, but what the file puts there.
  run('DELETE FROM sync_early_folders WHERE library_id = ?')
  // What the others in a shared library think of its items stays: each of them may come back.
  if (!library.location) {
    run(
      `DELETE FROM item_ratings WHERE library_id = ? AND NOT entity_id ${IN_JSON_IDS}`,
      JSON.stringify(keptIds),
    )
  }
  if (library.kind === 'personal') {
    deleteAllChats(db)
    deleteAllWebHistory()
  }
}

/** Items of other libraries whose comments or expected outputs stayed in this one. */
function movedFrom(db: DatabaseSync, libraryId: string): string[] {
  return db
    .prepare(`
      SELECT id FROM (
        SELECT id, workspace_id FROM blocks UNION ALL SELECT id, workspace_id FROM prompts)
      WHERE workspace_id <> :libraryId AND id IN (
        SELECT entity_id FROM notes WHERE workspace_id = :libraryId
        UNION SELECT entity_id FROM expected_outputs WHERE workspace_id = :libraryId)`)
    .all({ libraryId })
    .map(({ id }) => String(id))
}

/**
 * Ids that another library still uses get new ones; all others are kept. In a shared library, so do those that
 * other computers may have in another one, and what belongs to them; in one's own, all that is a team's.
 */
function* newIdsForTaken(db: DatabaseSync, library: Library, bundle: Bundle): Steps<ImportedIds> {
  const ids = new ImportedIds()
  const isShared = library.location !== null
  for (const { list, table } of BUNDLE_KINDS) {
    const named = bundleIds(bundle, list)
    const taken = db
      .prepare(`SELECT id FROM ${table} WHERE id ${IN_JSON_IDS}`)
      .all(JSON.stringify(named))
      .map(({ id }) => String(id))
    const foreign = isShared
      ? [...idsFromElsewhere(db, library.id, table, named), ...belongings(bundle[list], ids)]
      : []
    const renewed = getsOwnIds(library, bundle) ? named : [...taken, ...foreign]
    for (const id of new Set(renewed)) ids.set(list, id, randomUUID())
    yield
  }
  return ids
}

function belongings(entries: readonly Entry[], ids: ImportedIds): string[] {
  const isNew = (id: unknown) => ids.find('blocks', id) !== null || ids.find('prompts', id) !== null
  return entries.flatMap(({ id, entityId, promptId, blockId }) =>
    [entityId, promptId, blockId].some(isNew) ? String(id) : [],
  )
}

/** With those of files and their versions that only the versions of a prompt name. */
export function bundleIds(bundle: Bundle, list: BundleList): string[] {
  const ids = bundle[list].map(({ id }) => String(id))
  const named = (key: 'id' | 'versionId') =>
    bundle.promptVersions.flatMap(({ files }) =>
      Array.isArray(files)
        ? files.flatMap((file: Entry) => (file[key] ? String(file[key]) : []))
        : [],
    )
  if (list === 'skillFiles') {
    ids.push(...bundle.promptFileVersions.map(({ fileId }) => String(fileId)), ...named('id'))
  }
  if (list === 'promptFileVersions') ids.push(...named('versionId'))
  return [...new Set(ids)]
}

const PACK_LISTS = ['folders', 'blocks', 'prompts', 'variables'] as const

/** The bundle's settings, but for what belongs to this computer. */
function takeOverSettings({ ofTeam, settings, config }: Bundle, ids: ImportedIds) {
  if (ofTeam) {
    // Older versions wrote its owner's own settings into it.
    updateSettings({ featureSetupComplete: true })
    return
  }
  const {
    localModelLicence: _licence,
    localModelChoice: _choice,
    localModelIdleMinutes: _idle,
    ...taken
  } = pickAllowedSettings(settings)
  const isLocked = isAppLockConfigured()
  updateSettings({
    ...taken,
    ...(taken.ai && { ai: withOwnAnswer(taken.ai) }),
    homeGridColumns: taken.homeGridColumns ?? GRID_COLS,
    homeGridRows: taken.homeGridRows ?? GRID_ROWS,
    homeExcludePacks: taken.homeExcludePacks ?? false,
    quickLaunchLayouts: taken.quickLaunchLayouts ?? {},
    packItems: withNewIds(
      normalizePackItems(settings.packItems, settings.packsAdded),
      new Map(PACK_LISTS.flatMap((list) => Object.entries(ids.all(list)))),
    ),
    externalAccess: stricterAccess(taken.externalAccess),
    appLockEnabled: isLocked,
    autoLockMinutes: isLocked ? (taken.autoLockMinutes ?? null) : null,
    featureSetupComplete: true,
  })
  updateConfig(config)
  // The window would otherwise write its older lists over these with the next change.
  onCommit(settingsChangedInBackground)
}

/** Before texts go to a provider, each computer asks its own person. */
function withOwnAnswer(fromFile: unknown): AiSettings {
  const { noticeAcknowledged } = getSettings().ai
  return { ...normalizeAiSettings(fromFile), noticeAcknowledged }
}

/** A file never opens the library to more than this computer allows. */
function stricterAccess(fromFile: unknown): AppSettings['externalAccess'] {
  const here = readExternalAccess()
  if (fromFile === undefined) return here
  const rank = (level: unknown) =>
    Math.max(0, (EXTERNAL_ACCESS_LEVELS as readonly unknown[]).indexOf(level))
  return EXTERNAL_ACCESS_LEVELS[Math.min(rank(here), rank(fromFile))] ?? here
}

function idsJson(entries: readonly Entry[]): string {
  return JSON.stringify(entries.map(({ id }) => id))
}
