import assert from 'node:assert/strict'
import { test } from 'node:test'
import { DEFAULT_SETTINGS } from '../../../shared/settings/defaults.ts'
import { getDb } from '../../storage/database.ts'
import { openTestLibrary } from '../../storage/testLibrary.ts'
import { KINDS, type Kind, VERSIONS } from './kinds.ts'
import { SYNCED_PREFERENCE_KEYS } from './preferences.ts'

/** What each computer keeps for itself, or sends as a change of its own. */
const OWN = `id workspace_id updated_by updated_via deleted_by favorite rating attachment_path
  ai_run_id ai_provider ai_model author_id via copied block_id prompt_id`.split(/\s+/)

/** Who gets into this computer, what it can do, and what it has asked. */
const OWN_SETTINGS =
  `appLockEnabled autoInstallUpdates autoLockMinutes chatLocalTools externalAccess
  featureSetupComplete localModelChoice localModelIdleMinutes localModelLicence packsOfferDismissed
  rememberRuntimeValues`.split(/\s+/)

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

test('every setting follows the person, or is known to stay on its computer', () => {
  const synced: readonly string[] = SYNCED_PREFERENCE_KEYS
  const own = Object.keys(DEFAULT_SETTINGS).filter((key) => !synced.includes(key))
  assert.deepEqual(own.sort(), OWN_SETTINGS.sort())
})
