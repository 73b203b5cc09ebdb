import assert from 'node:assert/strict'
import { test } from 'node:test'
import { DEFAULT_SETTINGS } from '../../../../shared/settings/defaults.ts'
import { getDb } from '../../../storage/database.ts'
import { ITEM_PARTS } from '../../../storage/schema/partTimes.ts'
import { openTestLibrary } from '../../../storage/testLibrary.ts'
import { SYNCED_PREFERENCE_KEYS } from '../arriving/preferences.ts'
import { KINDS, type Kind, VERSIONS } from './kinds.ts'

/** What each computer keeps for itself, or sends as a change of its own. */
const OWN = `id workspace_id updated_by updated_via deleted_by favorite rating attachment_path
  ai_run_id ai_provider ai_model author_id via copied block_id prompt_id`.split(/\s+/)

/** What never changes, or has rules of its own when two computers change it. */
const OF_NO_PART =
  'author created_at updated_at deleted_at scoped_to_prompt_id format entity_type entity_id prompt_id'

/** Of a library, but only this computer has them. */
const OWN_TABLES = ['ai_runs', 'chat_conversations', 'web_history']

/** Who gets into this computer, what it can do, and what it has asked. */
const OWN_SETTINGS =
  `appLockEnabled autoInstallUpdates autoLockMinutes chatLocalTools externalAccess
  featureSetupComplete localModelChoice localModelIdleMinutes localModelLicence packsOfferDismissed
  rememberRuntimeValues`.split(/\s+/)

test('every table of a library’s items travels, or is known to stay', (t) => {
  openTestLibrary(t)
  const stored = getDb()
    .prepare(`
      SELECT t.name FROM sqlite_schema AS t JOIN pragma_table_info(t.name) AS c
      WHERE t.type = 'table' AND c.name = 'workspace_id'`)
    .all()
  const travels: string[] = [...Object.values(KINDS), ...Object.values(VERSIONS)].map(
    ({ table }) => table,
  )
  const others = stored.map(({ name }) => String(name)).filter((name) => !travels.includes(name))
  assert.deepEqual(others.sort(), OWN_TABLES)
})

test('every column of an item travels, or is known to stay, and the triggers watch the same', (t) => {
  openTestLibrary(t)
  const db = getDb()
  const trigger = (name: string) =>
    String(db.prepare('SELECT sql FROM sqlite_schema WHERE name = ?').get(name)?.sql)
  for (const { table, columns } of [...Object.values(KINDS), ...Object.values(VERSIONS)]) {
    const stored = db.prepare(`SELECT name FROM pragma_table_info('${table}')`).all()
    const own = OWN.filter((column) => !Object.hasOwn(columns, column))
    const others = stored.map(({ name }) => String(name)).filter((name) => !own.includes(name))
    assert.deepEqual(others.sort(), Object.keys(columns).sort(), table)
  }
  for (const { table, columns } of Object.values<Kind>(KINDS)) {
    const watched = trigger(`sync_${table}_update`).matchAll(/NEW\.(\w+) IS NOT OLD/g)
    const names = new Set([...watched].map(([, name]) => name))
    names.delete('attachment_path')
    assert.deepEqual([...names].sort(), Object.keys(columns).sort(), table)
  }
  const keys = /NEW\.key IN \((.*?)\)/.exec(trigger('sync_settings_update'))?.[1] ?? ''
  const watchedKeys = [...keys.matchAll(/'(\w+)'/g)].map(([, key]) => key)
  assert.deepEqual(watchedKeys.sort(), [...SYNCED_PREFERENCE_KEYS].sort())
})

test('every column that travels belongs to a part of its item, or is known to belong to none', () => {
  for (const [kind, parts] of Object.entries(ITEM_PARTS)) {
    const inParts: string[] = Object.values(parts).flat()
    const { columns } = KINDS[kind as keyof typeof ITEM_PARTS]
    const others = Object.keys(columns).filter((column) => !inParts.includes(column))
    assert.deepEqual(
      others.filter((column) => !OF_NO_PART.split(' ').includes(column)),
      [],
      `${kind}: a change of one of these is lost when another computer changes the item meanwhile`,
    )
  }
})

test('every setting follows the person, or is known to stay on its computer', () => {
  const synced: readonly string[] = SYNCED_PREFERENCE_KEYS
  const own = Object.keys(DEFAULT_SETTINGS).filter((key) => !synced.includes(key))
  assert.deepEqual(own.sort(), OWN_SETTINGS.sort())
})
