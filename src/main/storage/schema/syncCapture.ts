/**
 * The triggers that note in `sync_outbox` what changed in a library with a shared folder,
 * so that no writer has to think of sync. They stay silent while another computer's
 * changes are applied. The writer of shared pages empties the outbox.
 */

import type { DatabaseSync } from 'node:sqlite'
import { columnsAt } from './extendSchema.ts'
import { changesAny, replaceTrigger, type Trigger, words } from './triggers.ts'

/** The kind that each table's changes are noted as, and the columns that count as a change. */
const ITEMS = {
  blocks: {
    kind: 'block',
    watched: words(`type name content author icon icon_image created_at updated_at folder_id
      include_name include_type tags archived_at scoped_to_prompt_id deleted_at`),
  },
  prompts: {
    kind: 'prompt',
    watched: words(`name description prompt_type category tags save_mode format static_text
      block_ids prompt_ids created_at updated_at folder_id archived_at max_char_count deleted_at
      skill`),
  },
  folders: { kind: 'folder', watched: words('name parent_id created_at updated_at') },
  variables: {
    kind: 'variable',
    watched: words(`name value description runtime has_default has_choices choices choice_labels
      choices_only created_at updated_at`),
  },
  notes: {
    kind: 'note',
    watched: words('entity_type entity_id author content created_at updated_at'),
  },
  expected_outputs: {
    kind: 'expectedOutput',
    watched: words(`entity_type entity_id content ai_tool ai_model attachment_filename
      attachment_mime attachment_size attachment_path created_at`),
  },
  prompt_files: {
    kind: 'skillFile',
    watched: words('prompt_id path kind content linked_prompt_id bytes created_at updated_at'),
  },
}

type ItemTable = keyof typeof ITEMS

/** Where the items of each synced kind lie. */
export const ITEM_TABLES = new Map(Object.entries(ITEMS).map(([table, { kind }]) => [kind, table]))

/** Their deletes are a time in `deleted_at`; they alone carry a rating and a favourite mark. */
const KEPT_WHEN_DELETED = ['blocks', 'prompts'] as const

export const MIGRATION_27_PREFERENCE_KEYS = words(`features homeWidgets homeGridColumns
  homeGridRows recentDays blockHeaderMarker blankLinesBetweenBlocks defaultIncludeName
  defaultIncludeType customShortcuts blockTypes promptTypes aiInstructions packItems theme
  spellcheckEnabled commentsDefaultExpanded hiddenColumns ai webBookmarks webHistoryDays`)
export const MIGRATION_36_PREFERENCE_KEYS = [...MIGRATION_27_PREFERENCE_KEYS, 'homeExcludePacks']
export const MIGRATION_40_PREFERENCE_KEYS = [...MIGRATION_36_PREFERENCE_KEYS, 'quickLaunchLayouts']
export const MIGRATION_41_PREFERENCE_KEYS = [
  ...MIGRATION_40_PREFERENCE_KEYS,
  'defaultIncludeStep',
  'defaultIncludeStepName',
]

/** Inserts, updates, moves and deletes of one kind of item, with the columns of one version. */
export function captureItems(db: DatabaseSync, table: ItemTable, version: number) {
  const { kind } = ITEMS[table]
  capture(db, {
    name: `sync_${table}_insert`,
    after: `INSERT ON ${table}`,
    run: [note('NEW.workspace_id', kind, 'NEW.id')],
  })
  captureUpdates(db, table, version)
  capture(db, {
    name: `sync_${table}_move`,
    after: `UPDATE OF workspace_id ON ${table}`,
    when: changesAny(['workspace_id']),
    run: [
      note('OLD.workspace_id', kind, 'OLD.id', "'delete'"),
      note('NEW.workspace_id', kind, 'NEW.id'),
    ],
  })
  if (isKeptWhenDeleted(table)) return
  capture(db, {
    name: `sync_${table}_delete`,
    after: `DELETE ON ${table}`,
    run: [note('OLD.workspace_id', kind, 'OLD.id', "'delete'")],
  })
}

/** A step that adds a column calls this again, so that the column is watched too. */
export function captureUpdates(db: DatabaseSync, table: ItemTable, version: number) {
  const { kind, watched } = ITEMS[table]
  const columns = columnsAt(table, version)
  capture(db, {
    name: `sync_${table}_update`,
    after: `UPDATE ON ${table}`,
    when: `${STAYS_IN_LIBRARY} AND ${changesAny(watched.filter((column) => columns.has(column)))}`,
    run: [
      note('NEW.workspace_id', kind, 'NEW.id', isKeptWhenDeleted(table) ? UPDATE_OP : "'upsert'"),
    ],
  })
}

export function captureRatings(db: DatabaseSync) {
  for (const table of KEPT_WHEN_DELETED) {
    capture(db, {
      name: `sync_${table}_rating`,
      after: `UPDATE OF rating ON ${table}`,
      when: `${STAYS_IN_LIBRARY} AND ${changesAny(['rating'])}`,
      run: [note('NEW.workspace_id', 'rating', 'NEW.id')],
    })
  }
}

export function captureFavorites(db: DatabaseSync) {
  for (const table of KEPT_WHEN_DELETED) {
    const run = [note('NEW.workspace_id', 'favorite', 'NEW.id')]
    capture(db, {
      name: `sync_${table}_favorite`,
      after: `UPDATE OF favorite ON ${table}`,
      when: `${STAYS_IN_LIBRARY} AND ${changesAny(['favorite'])}`,
      run,
    })
    capture(db, {
      name: `sync_${table}_insert_favorite`,
      after: `INSERT ON ${table}`,
      when: 'NEW.favorite <> 0',
      run,
    })
  }
}

/** Versions travel between one person's computers only: in the personal library, and only from here. */
export function captureItemVersions(db: DatabaseSync) {
  for (const [table, versions, itemId] of [
    ['blocks', 'block_versions', 'block_id'],
    ['prompts', 'prompt_versions', 'prompt_id'],
  ]) {
    capture(db, {
      name: `sync_${versions}_insert`,
      after: `INSERT ON ${versions}`,
      when: `NEW.copied = 0
  AND (SELECT workspace_id FROM ${table} WHERE id = NEW.${itemId}) = 'local'`,
      run: [note("'local'", 'version', 'NEW.id')],
    })
    capture(db, {
      name: `sync_${table}_move_versions`,
      after: `UPDATE OF workspace_id ON ${table}`,
      when: COMES_HOME,
      run: [
        `${outboxRow("'local'", 'version', 'id')} FROM ${versions}
  WHERE ${itemId} = NEW.id AND ${syncs("'local'")} ORDER BY created_at, rowid`,
      ],
    })
  }
}

export function captureFileVersions(db: DatabaseSync) {
  const run = [note("'local'", 'version', 'NEW.id')]
  capture(db, {
    name: 'sync_prompt_file_versions_insert',
    after: 'INSERT ON prompt_file_versions',
    when: "NEW.copied = 0 AND NEW.workspace_id = 'local'",
    run,
  })
  capture(db, {
    name: 'sync_prompt_file_versions_move',
    after: 'UPDATE OF workspace_id ON prompt_file_versions',
    when: COMES_HOME,
    run,
  })
}

/** The settings that one person's computers share. */
export function capturePreferences(db: DatabaseSync, keys: readonly string[]) {
  const isShared = `NEW.key IN (${keys.map((key) => `'${key}'`).join(', ')})`
  const run = [note("'local'", 'preference', 'NEW.key')]
  capture(db, {
    name: 'sync_settings_insert',
    after: 'INSERT ON settings',
    when: isShared,
    run,
  })
  capture(db, {
    name: 'sync_settings_update',
    after: 'UPDATE ON settings',
    when: `${changesAny(['value'])} AND ${isShared}`,
    run,
  })
}

const STAYS_IN_LIBRARY = 'NEW.workspace_id IS OLD.workspace_id'
const COMES_HOME = "NEW.workspace_id = 'local' AND OLD.workspace_id IS NOT 'local'"
const UPDATE_OP = `CASE
    WHEN OLD.deleted_at IS NULL AND NEW.deleted_at IS NOT NULL THEN 'delete'
    WHEN OLD.deleted_at IS NOT NULL AND NEW.deleted_at IS NULL THEN 'restore'
    ELSE 'upsert'
  END`

function capture(db: DatabaseSync, trigger: Trigger) {
  const notApplying = '(SELECT applying FROM sync_guard WHERE singleton = 1) IS NOT 1'
  const when = trigger.when ? `${notApplying}\n  AND ${trigger.when}` : notApplying
  replaceTrigger(db, { ...trigger, when })
}

/** Notes one change, if its library has a shared folder. Library, item and op are SQL. */
function note(library: string, kind: string, item: string, op = "'upsert'"): string {
  return `${outboxRow(library, kind, item, op)} WHERE ${syncs(library)}`
}

function outboxRow(library: string, kind: string, item: string, op = "'upsert'"): string {
  return `INSERT INTO sync_outbox (library_id, kind, item_id, op, created_at)
  SELECT ${library}, '${kind}', ${item}, ${op}, strftime('%Y-%m-%dT%H:%M:%fZ', 'now')`
}

function syncs(library: string): string {
  return `EXISTS (SELECT 1 FROM libraries AS l WHERE l.id = ${library} AND l.location IS NOT NULL)`
}

function isKeptWhenDeleted(table: ItemTable): boolean {
  return table === 'blocks' || table === 'prompts'
}
